/** The same table, as spreadsheet programs save it in English and in German. `officeRows` has its values. */
const english = `Code,Count,Amount,Built,Remark,Latitude,Longitude
051,"1,137",12.5,02/01/2025,ca 5,40.8136,-96.7026
007,950,"1,200.00",12/31/2025,,40.5,-96.25
1234,,,,under 10,40.25,-96.5
`
const german = `Code;Count;Amount;Built;Remark;Latitude;Longitude
051;1.137;12,5;01.02.2025;ca 5;40,8136;-96,7026
007;950;1.200,00;31.12.2025;;40,5;-96,25
1234;;;;under 10;40,25;-96,5
`

export const officeTables = { english, german }

export const officeRows = [
  {
    Code: '051',
    Count: 1137,
    Amount: 12.5,
    Built: '2025-02-01',
    Remark: 'ca 5',
    Latitude: 40.8136,
    Longitude: -96.7026,
  },
  {
    Code: '007',
    Count: 950,
    Amount: 1200,
    Built: '2025-12-31',
    Remark: null,
    Latitude: 40.5,
    Longitude: -96.25,
  },
  {
    Code: '1234',
    Count: null,
    Amount: null,
    Built: null,
    Remark: 'under 10',
    Latitude: 40.25,
    Longitude: -96.5,
  },
]
