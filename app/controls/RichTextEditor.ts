import richTextTools from 'corvane/nls/richTextTools'
import ChooseImage from 'kesto/controls/ChooseImage'
import RichTextEditor from 'toolkit/RichTextEditor'
import type { Section } from '../controls'

const value = `<h2>Trees of our town</h2>
<p>Every <b>street tree</b>, with its <i>kind</i> and the year it was <a href="#">planted</a>.</p>
<table border="1"><tr><td>Lime</td><td>1,204</td></tr><tr><td>Plane</td><td>873</td></tr></table>`

export default ((show) => {
  const texts = { ...richTextTools, ...kestoNls.richText }
  const commands = [
    ...[
      'bold',
      'italic',
      'foreColor',
      'hiliteColor',
      '|',
      'justifyLeft',
      'justifyCenter',
      'justifyRight',
      '|',
    ],
    ...['insertOrderedList', 'indent', 'outdent', '|', 'createLink', 'unlink', 'undo', 'redo', 'chooseImage'],
    ...['||', 'fontName', 'fontSize', 'formatBlock'],
  ]
  const plugins = { chooseImage: (editor: RichTextEditor) => new ChooseImage(editor) }
  show('with many tools', new RichTextEditor({ value, texts, commands, plugins, label: 'Text' }), {
    width: 640,
  })
  show(
    'with two tools',
    new RichTextEditor({ value: 'Short and plain', texts, commands: ['bold', 'italic'], label: 'Note' }),
  )
}) satisfies Section
