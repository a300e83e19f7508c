import Message from 'kesto/controls/Message'
import { sanitizeHTML } from 'toolkit/html'
import type { Section } from '../controls'

export default ((_show, open) => {
  open('Message', () => new Message({ text: 'The layer could not be loaded.\nPlease try again later.' }))
  open('With a title and two buttons', () => {
    const message = new Message({
      title: 'Delete',
      message: sanitizeHTML('Do you want to delete <b>3 features</b>?'),
      buttons: [
        { label: 'Delete', onClick: () => message.close() },
        { label: 'Cancel', classNames: ['kesto-btn-vacation'] },
      ],
    })
  })
}) satisfies Section
