import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import { addHeadings, addVagueHeadings } from '../../shared/column-names.ts';
import { propose } from './destinations.ts';
import { _applyHeaderMapping } from './mapping.ts';
import { upload } from './state.ts';

const table = {
  headers: ['Account', 'Web', 'Web', '', 'Deal Size', ''],
  rows: [
    ['Harlow', 'harlow.example', 'h.example', 'x', ' 7 '],
    ['', '', '', '', '', '', ' '],
  ],
  total: 1,
};
let served: Served;
Object.assign(window, { _fmFields: {} });

beforeEach(async () => {
  served = serve({
    '/api/entity-types': {
      ok: true,
      types: { partner_firm: { type: 'partner_firm', label: 'Partner', fields: ['name', 'city', 'State'] } },
    },
    '/api/custom-columns': { ok: true, companyColumns: ['state'], customColumns: ['Region'], columns: ['Tier'] },
    // The second stands on no form: an earlier list brought it.
    '/api/entity-columns': { ok: true, availableFields: ['companyName', 'Notiz', 'icpGrade'] },
    '/api/table-file': table,
    '/api/save-upload': { ok: true, summary: { created: 1, updated: 0, duplicate: 0, failed: 0, total: 1 }, logId: 'imp1' },
  });
  openFrame();
  await import('../second-half.ts');
  await showPanel('upload');
  setType('company');
});
afterEach(() => void on.clearUpload());

const text = (id: string): string => document.getElementById(id)?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const setType = (type: string): void => on.setUploadEntity(type);

async function load(): Promise<void> {
  on._uploadFile = new File(['x'], 'buyers.csv');
  await on.previewUploadFile(upload._uploadFile!);
}

test('a file is read, mapped, and saved as records of the type that was chosen', async () => {
  expect(text('uploadPreview')).toContain('No file yet.');
  await load();
  expect(upload._uploadHeaders).toEqual(['Account', 'Web', 'Web (2)', 'Column 4', 'Deal Size']);
  expect(upload._headerMapping).toEqual({ Account: 'companyName', Web: 'companyUrl' });
  const choice = document.querySelector<HTMLSelectElement>('select[data-column="Deal Size"]')!;
  choice.value = '__KEEP__Deal Size';
  on.updateHeaderMapping(choice);
  expect(text('uploadMapStatus')).toBe('✓ 3 column(s) mapped — (1 kept as-is)');

  expect(await on.saveUploadRows()).toBe(true);
  const sent = served.asked.find(({ path }) => path === '/api/save-upload')!;
  expect(Object.fromEntries(sent.query)).toEqual({ type: 'company', source: 'buyers.csv', total: '1' });
  expect(sent.body).toEqual({ companyName: 'Harlow', companyUrl: 'harlow.example', 'Deal Size': '7' });
  expect(text('uploadStatus')).toContain('✓ 1 new');

  served.answers['/api/save-upload'] = { ok: false, error: 'Another import is running.' };
  expect(await on.saveUploadRows()).toBe(false);
  expect(text('uploadStatus')).toBe('Another import is running.');
  on.clearUpload();
  expect(upload).toMatchObject({ _uploadFile: null, _uploadHeaders: [], _uploadAllRows: [], _headerMapping: {} });
  expect(document.getElementById('uploadFilePill')!.hidden).toBe(true);
});

test('after its type was deleted the import makes contacts again, and nothing that no list would show', async () => {
  await load();
  setType('partner_firm');
  served.answers['/api/entity-types'] = { ok: true, types: {} };
  await showPanel('upload');
  expect([upload._uploadEntity, text('uploadTypeLabel')]).toEqual(['contact', '→ Contact Data']);
});

test('a file that was cut is read whole for the save, and by the map as it was then', async () => {
  served.answers['/api/table-file'] = { ...table, total: 2 };
  await load();
  const saving = on.saveUploadRows();
  setType('contact');
  upload._uploadFile = new File(['y'], 'others.csv');
  expect(await saving).toBe(true);
  expect(served.asked.filter(({ path }) => path === '/api/table-file').map(({ query }) => query.get('whole'))).toEqual([null, '1']);
  const sent = served.asked.find(({ path }) => path === '/api/save-upload')!;
  expect([sent.query.get('type'), sent.body]).toEqual(['company', { companyName: 'Harlow', companyUrl: 'harlow.example' }]);
  expect(document.querySelector<HTMLButtonElement>('#uploadSaveBtn')!.disabled).toBe(false);
});

test('of a workbook whose other sheets have rows too, the one that is read is named', async () => {
  served.answers['/api/table-file'] = { ...table, sheet: 'Active', otherSheets: ['Lost'] };
  await load();
  expect(text('uploadProblems')).toContain('Only the sheet “Active” is read. Save “Lost” as a file of its own to bring it in.');
});

test('columns that no field takes are named, and one press keeps them', async () => {
  await load();
  expect(text('uploadProblems')).toContain('Left out: Web (2), Column 4, and Deal Size. Keep them');
  on._uploadKeepRest();
  expect(upload._headerMapping).toMatchObject({ Account: 'companyName', 'Deal Size': '__KEEP__Deal Size' });
  expect(text('uploadProblems')).not.toContain('Left out');
});

test('the map says what a save will do with it', async () => {
  await load();
  on.clearMapping();
  expect(text('uploadMapStatus')).toBe('⚠ No column mapped to match key "companyName" — records may not deduplicate correctly');
  upload._headerMapping = { Account: 'companyName', Web: 'url', 'Web (2)': 'url', 'Column 4': '__KEEP__url' };
  on.validateMapping();
  expect(text('uploadMapStatus')).toBe(
    '⚠ Multiple source columns mapped to: url — only last value wins+ 1 column(s) kept as-is (saved under original name)',
  );
  upload._uploadHeaders[3] = 'Email Opt-Out';
  setType('contact');
  expect(upload._headerMapping).toEqual({ Account: 'company', Web: 'url', 'Email Opt-Out': '__KEEP__Email Opt-Out' });
});

test('columns are known as exports of other systems call them, and without a heading by their addresses', () => {
  const deals = ['Deal - Title', 'Deal - Organization', 'Deal - Status'];
  const mapped = { 'Deal - Title': 'name', 'Deal - Organization': 'company', 'Deal - Status': '__KEEP__Deal - Status' };
  expect(propose(deals, [['Dock', 'Harlow', 'Won']], 'opportunity')).toEqual(mapped);
  expect(propose(['Account Name ↑', 'Name'], [['Harlow', 'Ann Lee']], 'company')).toEqual({ 'Account Name ↑': 'companyName' });
  expect(propose(['Company', 'LinkedIn'], [['Harlow', 'linkedin.com/in/ann']], 'company')).toEqual({ Company: 'companyName' });
  expect(propose(['Revenue ($M)', 'Phone (main)'], [], 'company')).toEqual({ 'Phone (main)': 'companyPhone' });
  const person = { 'First name': 'firstName', 'Last name': 'lastName' };
  for (const [name, field] of [
    ['Harlow Foods', 'company'],
    ['Lee, Ann', 'name'],
  ] as const)
    expect(propose(['First name', 'Last name', 'Name'], [['Ann', 'Lee', name]], 'contact')).toEqual({ ...person, Name: field });
  const prices = { 'Art.-Nr.': 'sku', Bezeichnung: 'name', 'VK netto': 'price' };
  expect(propose(['Art.-Nr.', 'Bezeichnung', 'EK', 'VK netto'], [], 'product')).toEqual(prices);
  expect(propose(['Partner', 'Email', 'Contact person', 'Contact email'], [], 'contact')).toEqual({
    Partner: 'company',
    'Contact person': 'name',
    'Contact email': 'email',
  });
  expect(propose(['Name', 'Partner', 'Email'], [], 'contact')).toEqual({ Name: 'name', Email: 'email' });
  const german = { 'E-Mail': 'email', 'E-Mail (2)': 'altEmail', Betreuer: 'nam' };
  expect(propose([...Object.keys(german), 'Anrede'], [], 'contact')).toEqual(german);
  expect(propose(['Column 1', 'Column 2'], [['Ann Lee', 'ann@harlow.example']], 'contact')).toEqual({ 'Column 2': 'email' });
});

test('a list of members names them, and also says who is one', () => {
  expect(propose(['Member', 'Email'], [], 'contact')).toEqual({ Member: 'name', Email: 'email' });
  expect(propose(['Member', 'First name', 'Email'], [], 'contact')).toEqual({ 'First name': 'firstName', Email: 'email' });
});

test('a pack says how lists call the fields of its records', () => {
  upload._uploadCustomDefs['home'] = { type: 'home', fields: ['name', 'address', 'beds'] };
  addHeadings('home', [['beds', /^bedrooms$/i]]);
  expect(propose(['Address', 'Bedrooms'], [['77 Fern Way', '3']], 'home')).toEqual({ Address: 'address', Bedrooms: 'beds' });
  upload._uploadCustomDefs['home'] = { type: 'home', fields: ['name', 'homeType'] };
  expect(propose(['Name', 'Type'], [], 'home')).toEqual({ Name: 'name', Type: 'homeType' });

  // What goes on to another record arrives under that record's name for it.
  addHeadings('home', [['city', /^town$/i]], ['city']);
  const _headerMapping = propose(['Name', 'Town'], [], 'home');
  expect(_headerMapping).toEqual({ Name: 'name', Town: 'city' });
  Object.assign(upload, { _uploadEntity: 'home', _uploadHeaders: ['Name', 'Town'], _headerMapping });
  expect(_applyHeaderMapping([['77 Fern Way', 'Gearhart']])).toEqual([{ name: '77 Fern Way', city: 'Gearhart' }]);

  addHeadings('home', [['homeType', /^kind$/i]]);
  addVagueHeadings('home', [['homeType', /^sort$/i]]);
  expect(propose(['Name', 'Sort'], [], 'home')).toEqual({ Name: 'name', Sort: 'homeType' });
  expect(propose(['Name', 'Sort', 'Kind'], [], 'home')).toEqual({ Name: 'name', Kind: 'homeType' });
  delete upload._uploadCustomDefs['home'];
});

test('a record that has one name takes it from the columns of first and last names', () => {
  upload._uploadCustomDefs['rider'] = { type: 'rider', fields: ['name', 'contact'] };
  addHeadings('rider', [['contact', /^parent name$/i]]);
  setType('rider');
  upload._uploadHeaders = ['Last name', 'First name', 'Parent name'];
  const rows = [
    ['Núñez', 'Mía', 'Ana Núñez'],
    ['', 'Theo', ''],
  ];
  upload._headerMapping = propose(upload._uploadHeaders, rows, 'rider');
  expect(upload._headerMapping).toEqual({ 'First name': 'name', 'Last name': 'name', 'Parent name': 'contact' });
  expect(_applyHeaderMapping(rows)).toEqual([{ name: 'Mía Núñez', contact: 'Ana Núñez' }, { name: 'Theo' }]);
  on.validateMapping();
  expect(text('uploadMapStatus')).toBe('✓ 3 column(s) mapped — ready to save');
  delete upload._uploadCustomDefs['rider'];
});

test('a place is called by its address rather than by whatever else its list says', () => {
  upload._uploadCustomDefs['home'] = { type: 'home', fields: ['name', 'address', 'city'] };
  const rows = [['77 Fern Way', 'Cedar', 'A fenced yard']];
  expect(propose(['Address', 'City', 'Description'], rows, 'home')).toEqual({ Address: 'address', City: 'city' });
  expect(propose(['Address', 'City', 'Buyer Name'], rows, 'home')).toEqual({ Address: 'address', City: 'city' });
  expect(propose(['Address', 'Building name', 'Description'], rows, 'home')).toEqual({ Address: 'address', 'Building name': 'name' });
  // What a list begins with is what it lists, but for a number.
  const depots = [
    ['Harbour depot', '4 Quay St', 'Cedar'],
    ['Depot 2', '9 Mill Rd', 'Cedar'],
  ];
  expect(propose(['Warehouse', 'Address', 'City'], depots, 'home')).toEqual({ Warehouse: 'name', Address: 'address', City: 'city' });
  expect(propose(['Listing', 'Address'], [['NWM1234567', '4 Quay St']], 'home')).toEqual({ Address: 'address' });
  delete upload._uploadCustomDefs['home'];
});

test.each([
  ['contact', { a: 'first name' }, [['Ann']], [{ firstName: 'Ann' }]],
  ['company', { a: 'State' }, [['NY']], [{ companyState: 'NY' }]],
  ['company', { a: 'state' }, [['NY']], [{ state: 'NY' }]],
  ['partner_firm', { a: 'city', b: 'State' }, [['Bath', 'NY']], [{ city: 'Bath', State: 'NY' }]],
  [
    'contact',
    { a: 'email', b: 'email' },
    [
      ['1', '2'],
      ['3', ''],
    ],
    [{ email: '2' }, { email: '3' }],
  ],
  ['contact', { a: '__KEEP__First Name', b: '' }, [{ a: 5, b: 'x' }, { a: null }, ['', 'y']], [{ 'First Name': '5' }]],
])('for a %s the columns %o make records', (type, mapping, rows, records) => {
  setType(type);
  Object.assign(upload, { _uploadHeaders: ['a', 'b'], _headerMapping: mapping });
  expect(on._applyHeaderMapping(rows)).toEqual(records);
});

const profile = 'https://www.linkedin.com/in/ann';
test.each([
  ['contact', 'First Name|Last Name|URL|Position|Connected On', 'firstName|lastName|linkedIn|jobTitle|'],
  ['contact', 'Title|Company|Job Title|Business Phone|Home Phone|Mobile Phone|Web Page', '|company|jobTitle|phone||mobile|url'],
  ['contact', 'Name|Phone (mobile)|Phone (work)', 'name|mobile|phone'],
  ['lead', 'Name|Phone (mobile)', 'name|phone'],
  ['contact', 'Firm|Who|Mail|Tel. (direct)|Remarks (2)', 'company|name|email|phone|'],
  ['contact', 'Organization Title|E-mail 1 - Label|E-mail 1 - Value|Phone 1 - Value|Address 1 - City', 'jobTitle||email|phone|personCity'],
  ['contact', 'Full Name|Designation|Email ID|Contact No.', 'name|jobTitle|email|phone'],
  ['contact', 'Organization 1 - Name|Organization 1 - Title|Direct line', 'company|jobTitle|phone'],
  ['opportunity', 'Deal|Customer|Sales rep', 'name|company|owner'],
  ['contact', 'Contact owner|Associated Company|Lead Status|State/Region', 'nam|company||personState'],
  [
    'company',
    'Account Name|Billing Street|Billing Zip/Postal Code|Company Domain Name',
    'companyName|companyAddress|companyZip|companyUrl',
  ],
  [
    'company',
    'Firma|Straße|PLZ|Ort|Land|Jahresumsatz|Mitarbeiter|Notiz|icpGrade',
    'companyName|companyAddress|companyZip|companyCity|companyCountry|companyRevenue|companyEmployees|__KEEP__Notiz|',
  ],
  ['opportunity', 'Opportunity Name|Opportunity Owner|Associated Contact|Lead Source', 'name|owner|contactName|source'],
  [
    'opportunity',
    'Verkaufschance|Firma|Ansprechpartner|Betrag|Dealphase|Abschlussdatum|Verlustgrund',
    'name|company|contactName|amount|stage|closeDate|lostReason',
  ],
  [
    'contact',
    'Vorname|Nachname|Telefon geschäftlich|Von allen E-Mails abgemeldet',
    'firstName|lastName|phone|__KEEP__Von allen E-Mails abgemeldet',
  ],
  ['lead', 'Name|Quelle|Score', 'name|source|leadScore'],
  ['lead', 'Lead|Company / Account|Lead Source|Lead Status', 'name|company|source|'],
  ['contact', 'Name 1|Name 2|Attendee Email|Work Direct Phone', 'name||email|phone'],
  ['contact', 'Guest|Email|Tags', 'name|email|__KEEP__Tags'],
  ['contact', 'Nom complet|Courriel', 'name|email'],
  ['contact', 'Nome|Cognome|E-post', 'name|lastName|email'],
  ['company', 'Nom|Société|Ville', '|companyName|companyCity'],
  ['company', 'Nom|Ville', 'companyName|companyCity'],
  ['company', 'Kunde|Kundenbetreuer|PLZ, Ort', 'companyName|accountOwner|companyZip'],
  ['company', 'Raison sociale|Phone #|Address 1|Address 2', 'companyName|companyPhone|companyAddress|'],
])('a %s is known by what other systems call %s', (type, columns, fields) => {
  const headers = columns.split('|');
  const mapping = propose(headers, [headers.map((header) => (header === 'URL' ? profile : 'x'))], type);
  expect(headers.map((header) => mapping[header] ?? '').join('|')).toBe(fields);
});

test('types are named on the title and the button, and give a blank file with all their fields', async () => {
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  const made = vi.spyOn(URL, 'createObjectURL');
  for (const [type, label, save] of [
    ['opportunity', '→ Opportunity Data', 'Save Opportunity Data'],
    ['partner_firm', '→ Partner Data', 'Save Partner'],
    ['boat', '→ boat', 'Save boat'],
  ]) {
    setType(type!);
    expect([text('uploadTypeLabel'), text('uploadSaveLabel')]).toEqual([label, save]);
  }
  setType('contact');
  on.downloadTemplate();
  const [names, blank, end] = (await (made.mock.lastCall![0] as Blob).text()).split('\n');
  expect(names).toMatch(/^email,firstName,lastName,name,company,.*,source,Region,Tier$/);
  expect([blank, end]).toEqual([','.repeat(names!.split(',').length - 1), '']);
  expect((click.mock.contexts[0] as HTMLAnchorElement).download).toBe('upload_contact_template.csv');
  // A German spreadsheet opens no columns that commas part.
  const { NumberFormat } = Intl;
  vi.spyOn(Intl, 'NumberFormat').mockImplementation(function german() {
    return new NumberFormat('de');
  } as typeof NumberFormat);
  on.downloadTemplate();
  expect(await (made.mock.lastCall![0] as Blob).text()).toMatch(/^email;firstName;/);
  vi.restoreAllMocks();
});

test('what will be left out or may be misread is told before the save and after it', async () => {
  setType('opportunity');
  served.answers['/api/table-file'] = {
    headers: ['Name', 'Close date'],
    rows: [
      ['Roof', '03/04/2099'],
      ['', '05/04/2099'],
    ],
    total: 2,
  };
  await load();
  expect(text('uploadProblems')).toMatch(/^Row 2: “03\/04\/2099” is read as Mar 4, 2099, but .* Row 3: it has no name, and is left out$/);
  const days = [
    ['Dock', '05.11.2099'],
    ['Pier', '-'],
  ];
  served.answers['/api/table-file'] = { headers: ['Name', 'Close date'], rows: days, total: 2 };
  await load();
  expect(text('uploadProblems')).toBe('');
  served.answers['/api/save-upload'] = { ok: true, summary: { created: 1 }, doubts: { nameless: 1 } };
  await on.saveUploadRows();
  expect(text('uploadStatus')).toMatch(/^1 new · 1 row without a name left out/);
});

test.each([
  ['company', 'Ansprechpartner'],
  ['partner', 'Contact person'],
])('a list that names the people of each %s offers to bring them in next', async (type, person) => {
  setType(type);
  served.answers['/api/table-file'] = {
    headers: ['Firma', person, 'E-Mail'],
    rows: [['Harlow', 'Ann Lee', 'ann@h.example']],
    total: 1,
  };
  await load();
  await on.saveUploadRows();
  expect(text('uploadStatus')).toContain('The list names people, too. Bring in contacts');
  on.setUploadEntity('contact');
  await on.saveUploadRows();
  on.setUploadEntity(type);
  await on.saveUploadRows();
  expect(text('uploadStatus')).not.toContain('people');
  served.answers['/api/table-file'] = { headers: ['Name', 'E-Mail'], rows: [['Harlow', 'info@h.example']], total: 1 };
  await load();
  await on.saveUploadRows();
  expect(text('uploadStatus')).not.toContain('people');
});

test('a log of calls is no list of companies: what later rows would write over is told', async () => {
  const rows = [
    ['Harlow', 'Called about the dock'],
    ['Orme', 'Wants a price'],
    ['Harlow', 'Dock is ordered'],
  ];
  served.answers['/api/table-file'] = { headers: ['Account', 'Log'], rows, total: 3 };
  await load();
  expect(text('uploadProblems')).toMatch(/^Left out: Log\./);
  on._uploadKeepRest();
  expect(text('uploadProblems')).toBe('Row 4: “Harlow” stands in row 2 with other values, and the later ones count');
});

test('a price list that would come in as deals is offered as products', async () => {
  setType('opportunity');
  served.answers['/api/table-file'] = { headers: ['Name', 'SKU', 'Price', 'Category'], rows: [['Net', 'N-1', '40', 'Gear']], total: 1 };
  await load();
  expect(text('uploadProblems')).toContain('Bring in products');
  setType('product');
  served.answers['/api/save-upload'] = { ok: true, summary: { created: 1 } };
  await on.saveUploadRows();
  setType('opportunity');
  expect(text('uploadProblems')).not.toContain('Bring in products');
});

test('a file that is no table says so and waits for another', async () => {
  served.answers['/api/table-file'] = { ok: false, error: '“offer.pdf” is no table that can be read here.' };
  await load();
  expect(text('uploadPreview')).toContain('is no table that can be read here.');
  expect(document.getElementById('uploadSaveBtn')!.hidden).toBe(true);
});
