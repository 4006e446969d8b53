import { expect, test } from 'vitest';
import { _applyEmailVarMap, _buildEmailVarMap, _sub, sub } from './merge-variables.ts';

const vars = _buildEmailVarMap({
  contact: { firstName: 'Ann', company: 'Smith & <Sons>' },
  company: {
    id: 'c1',
    companyName: 'Smith',
    name: 'Smith Inc.',
    companyIndustry: 'Fish',
    companyUrl: 'fish.example/a?b&c',
    industry: 'old',
    seats: 0,
    tags: ['a'],
    _mark: 1,
    lastname: 'X',
  },
  signature: '<b>Bo</b>',
  prevSubject: 'One\r\nBcc: spy@example.com',
  psiVars: { seats: 9, psi_mobile_performance: 71 },
  componentVars: { psi_mobile_performance: 1, trick: '{{FirstName}} INSERTTABLE' },
});

test.each([
  ['{{ firstname }} {{Industry}} {{industry}}', 'Ann Fish old'],
  ['[{{LastName}}] {{lastname}}', '[] X'],
  ['[{{nothing}}{{id}}{{tags}}{{_mark}}{{constructor}}] {{1st}}', '[] {{1st}}'],
  ['{{seats}} {{psi_mobile_performance}}', '0 71'],
  ['INSERTTABLE InsertTable {{trick}}', 'InsertTable {{FirstName}} INSERTTABLE'],
  ['Hi {{LastName}}, Dear {{FirstName}} {{LastName}}: or {{nothing}}&nbsp;{{LastName}}!', 'Hi, Dear Ann: or!'],
  ['<p>Hi {{FirstName}} ({{JobTitle}}), we (all of us) know ({{LastName}} {{nothing}}).</p>', '<p>Hi Ann, we (all of us) know.</p>'],
  ['Close this, {{LastName}}? Then bye, {{LastName}}', 'Close this? Then bye'],
  ['<p>{{LastName}}, see <b>it</b>{{LastName}}, {{FirstName}}, {{LastName}} now</p>', '<p>see <b>it</b>, Ann, now</p>'],
  ['{{First Name}} {{first_name}} {{&nbsp;FirstName }} [{{Their dog’s name}}{{no.such-thing here}}]', 'Ann Ann Ann [{{Their dog’s name}}]'],
  [
    '{{contact.firstname}} {{contact.first_name}} {{contact.company}} {{company.industry}} [{{contact.name}}]',
    'Ann Ann Smith & <Sons> Fish []',
  ],
  ['We know {{name}}. And {{name}}, {{name}}...', 'We know Smith Inc. And Smith Inc., Smith Inc....'],
  ['{{LastName}} - a question\nHi {{LastName}} {{nothing}} {{FirstName}}', 'a question\nHi Ann'],
  ['Hi {{FirstName|there}}, {{LastName | default: "dear guest"}}, {{LastName|}}', 'Hi Ann, dear guest'],
  ['To {{Company}}', 'To Smith & <Sons>'],
  ['<p>To {{Company}}</p>', '<p>To Smith &amp; &lt;Sons&gt;</p>'],
  ['<a href="{{Website}}">{{Website}}</a>', '<a href="https://fish.example/a?b&amp;c">fish.example/a?b&amp;c</a>'],
  ['<a href="https://x.example/?at={{Website}}">x</a>', '<a href="https://x.example/?at=fish.example%2Fa%3Fb%26c">x</a>'],
  [
    '<a href="https://x.example/?firm={{Company}}&amp;who={{FirstName}}">{{Company}}</a>',
    '<a href="https://x.example/?firm=Smith%20%26%20%3CSons%3E&amp;who=Ann">Smith &amp; &lt;Sons&gt;</a>',
  ],
  ['To {{Company}} {{signature}}', 'To Smith &amp; &lt;Sons&gt; <b>Bo</b>'],
])('a mail that leaves: %s', (text, merged) => {
  expect(_applyEmailVarMap(text, vars)).toBe(merged);
});

test.each([
  ['John Q.', 'Smith, MBA', 'Hi John, Smith'],
  ['Robert (Bob)', 'Lind (Berlin)', 'Hi Robert, Lind'],
  ['Robert “Bob”', "O'Brien", "Hi Robert, O'Brien"],
  ['Ann 🌸', 'de la Cruz', 'Hi Ann, de la Cruz'],
  ['Tom & Lisa', '[not provided]', 'Hi Tom & Lisa'],
  ['J. R.', 'Moe', 'Hi J. R., Moe'],
  ['FINN', "O'BRIEN", "Hi Finn, O'Brien"],
  ['Claire', 'DUPONT', 'Hi Claire, DUPONT'],
  ['info@harlow.example', 'Lind', 'Hi, Lind'],
  ['N/A', '-', 'Hi'],
])('%s %s is greeted as people are called', (firstName, lastName, greeted) => {
  const person = _buildEmailVarMap({ contact: { firstName, lastName } });
  expect(_applyEmailVarMap('Hi {{FirstName}}, {{LastName}}', person)).toBe(greeted);
});

test('a person who has only a whole name is called by its parts', () => {
  const person = _buildEmailVarMap({ contact: { name: 'Dr. Seán O’Brien, MBA' } });
  expect(_applyEmailVarMap('Hi {{FirstName}}, {{LastName}}', person)).toBe('Hi Seán, O’Brien');
});

test('a token is filled though its name was made bold or marked by Word, and an empty one leaves no gap', () => {
  const text = '<p>Hi {{<span class="SpellE">FirstName</span>}}, <b>{{First</b>Name}}; for {{<b>Last\u200bName</b>}}.</p>';
  expect(_applyEmailVarMap(text, { FirstName: 'Ann', LastName: '' })).toBe('<p>Hi <span class="SpellE">Ann</span>, <b>Ann</b>; for.</p>');
  expect(_applyEmailVarMap('<p>Hi <i><b>{{FirstName}}</b></i>,</p>', {})).toBe('<p>Hi,</p>');
});

test.each(['https://fish.example', 'fish.example'])(
  'a link to the website %s is whole, with or without "https://" before its token',
  (Website) => {
    for (const address of ['{{Website}}/jobs', 'https://{{Website}}/jobs'])
      expect(_applyEmailVarMap(`<a href="${address}">x</a>`, { Website })).toBe('<a href="https://fish.example/jobs">x</a>');
  },
);

test('a signature of several lines stands in no paragraph, which would end before it; one of plain text may', () => {
  const text = '<p>Hi</p><p class="a">{{ signature }}</p><p>PS</p>';
  const signature = '<span data-zv-sig="1"><div>Bo</div></span>';
  expect(_applyEmailVarMap(text, { signature })).toBe(`<p>Hi</p><div class="a">${signature}</div><p>PS</p>`);
  expect(_applyEmailVarMap(text, { signature: 'Bo' })).toBe('<p>Hi</p><p class="a">Bo</p><p>PS</p>');
});

test('a subject stays one line of plain text, and a table goes in as it is', () => {
  expect(_applyEmailVarMap('Re: {{prev_subject}} {{signature}}', vars, '', { into: 'subject' })).toBe('Re: One Bcc: spy@example.com Bo');
  expect(_applyEmailVarMap('<p>INSERTTABLE</p>', vars, '<table>$&</table>')).toBe('<p><table>$&</table></p>');
});

test('a preview and a draft keep unknown tokens in sight', () => {
  const some = { FirstName: '', firstname: 'Ann' };
  expect(_sub('{{FirstName}} {{ who }}', some)).toBe('Ann {{ who }}');
  expect(sub('{{FirstName}} {{ who }}', some)).toBe(' {{who}}');
});

test.each([
  ['FINN', 'HARLOW', 'Finn'],
  ['ANNE-MARIE', 'ÅS', 'Anne-Marie'],
  ['JP', 'HARLOW', 'JP'],
  ['Maria José Ruiz', 'Ruiz', 'Maria José'],
  ['ANN', 'Lee', 'ANN'],
  ['Dr. Jürgen', 'Müller', 'Jürgen'],
  ['太郎', '山田', '太郎'],
])('%s %s is greeted as %s', (firstName, lastName, greeted) =>
  expect(_buildEmailVarMap({ contact: { firstName, lastName } })['FirstName']).toBe(greeted),
);

test.each([
  ['Hi {{First name}},', 'Hi M. Keller,'],
  ['Hi {{FirstName}} {{LastName}},', 'Hi M. Keller,'],
  ['<p>Hi <b>{{FirstName}}</b>&nbsp;{{last name}},</p>', '<p>Hi <b>M.</b>&nbsp;Keller,</p>'],
])('%s greets nobody by an initial alone', (template, mail) =>
  expect(_applyEmailVarMap(template, _buildEmailVarMap({ contact: { firstName: 'M.', lastName: 'Keller' } }))).toBe(mail),
);
