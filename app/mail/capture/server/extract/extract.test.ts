import { expect, test } from 'vitest';
import type { Captured } from '../../shared/capture.ts';
import { eventsIn } from './events.ts';
import { extract } from './extract.ts';

const now = new Date(2026, 11, 26);
const mail = `Hi Elin,

thanks for the call today. We would like twelve loggers, and a quote by Friday.
Can we meet on January 8 at 2:30 pm at our plant?

Ann Lee
Purchasing Manager, Pelican Cove Cannery
(503) 555-0121
ann.lee@mail.pelicancove.example`;

const cases: [what: string, text: string, found: Partial<Captured>][] = [
  [
    'a mail with its signature',
    mail,
    {
      companies: [{ name: 'Pelican Cove Cannery', domain: 'pelicancove.example', phone: '(503) 555-0121' }],
      contacts: [
        {
          name: 'Ann Lee',
          email: 'ann.lee@mail.pelicancove.example',
          phone: '(503) 555-0121',
          jobTitle: 'Purchasing Manager',
          company: 'Pelican Cove Cannery',
        },
      ],
      notes: [{ text: expect.stringContaining('twelve loggers') }],
      events: [{ title: 'Can we meet on January 8 at 2:30 pm at our plant?', date: '2027-01-08', time: '14:30' }],
    },
  ],
  [
    'a short mail from abroad',
    'Hi Tom,\ncall me.\nAnna Huber\nHarlow GmbH\nHauptstr. 5\n10115 Berlin',
    {
      companies: [{ name: 'Harlow GmbH', address: 'Hauptstr. 5', city: 'Berlin', zip: '10115' }],
      contacts: [{ name: 'Anna Huber', company: 'Harlow GmbH' }],
    },
  ],
  [
    'a signature that is one line',
    "Tom O'Brien | 555.123.4567 | tom@harborice.example",
    { contacts: [{ name: "Tom O'Brien", email: 'tom@harborice.example', phone: '555.123.4567' }] },
  ],
  [
    'a signature that names the person and the job on one line',
    'Ada Berg, CTO at Harbor Ice\nada@harborice.example',
    {
      companies: [{ name: 'Harbor Ice', domain: 'harborice.example' }],
      contacts: [{ name: 'Ada Berg', email: 'ada@harborice.example', jobTitle: 'CTO', company: 'Harbor Ice' }],
    },
  ],
  [
    'a signature on one line, and one whose firm has no legal form',
    'Ann Lee – Buyer – Harlow Marine GmbH\nann@harlow-marine.example\n\nBen Orr\nPelican Cove\nben@pelicancove.example\n\nPelican Cove\nCal Roe\ncal@pelicancove.example',
    {
      companies: [
        { name: 'Harlow Marine GmbH', domain: 'harlow-marine.example' },
        { name: 'Pelican Cove', domain: 'pelicancove.example' },
      ],
      contacts: [
        { name: 'Ann Lee', email: 'ann@harlow-marine.example', jobTitle: 'Buyer', company: 'Harlow Marine GmbH' },
        { name: 'Ben Orr', email: 'ben@pelicancove.example', company: 'Pelican Cove' },
        { name: 'Cal Roe', email: 'cal@pelicancove.example', company: 'Pelican Cove' },
      ],
    },
  ],
  [
    'a table copied from a sheet',
    'Name\tTitle\tCompany\tE-mail\nAnn Lee\tBuyer\tHarlow\tann@harlow.example\nBen Orr\t\tHarlow Ltd\tben@gmail.com',
    {
      companies: [{ name: 'Harlow', domain: 'harlow.example' }],
      contacts: [
        { name: 'Ann Lee', jobTitle: 'Buyer', company: 'Harlow', email: 'ann@harlow.example' },
        { name: 'Ben Orr', company: 'Harlow Ltd', email: 'ben@gmail.com' },
      ],
      notes: [],
    },
  ],
  [
    'a sheet with its title above and its sum below',
    'Customers in the north\t\t\n\nCompany\tWebsite\tRevenue\nHarlow\tharlow.example\t12000\nOrr\torr.example\t8000\nTotal\t\t$20,000',
    {
      companies: [
        { name: 'Harlow', domain: 'harlow.example' },
        { name: 'Orr', domain: 'orr.example' },
      ],
      contacts: [],
    },
  ],
  [
    'a table that an AI wrote',
    'Here are two buyers:\n\n| Name | Email | Company |\n|:-----|-------|---------|\n| **Ann Lee** | [ann@harlow.example](mailto:ann@harlow.example) | Harlow Foods |\n| Ben Orr | ben@gmail.com | Orr Ltd |\n\nShall I look for more?',
    {
      contacts: [
        { name: 'Ann Lee', company: 'Harlow Foods', email: 'ann@harlow.example' },
        { name: 'Ben Orr', company: 'Orr Ltd', email: 'ben@gmail.com' },
      ],
      notes: [],
    },
  ],
  [
    'a German signature in blocks, the fax first',
    'i. V. Jens Vogt\nLeiter Einkauf\n\nHarlow GmbH\n\nFax: +49 40 5550148-99\nTel.: +49 40 5550148-12\njens.vogt@harlow.example<mailto:jens.vogt@harlow.example>',
    {
      contacts: [{ name: 'Jens Vogt', email: 'jens.vogt@harlow.example', phone: '+49 40 5550148-12', jobTitle: 'Leiter Einkauf' }],
      companies: [{ name: 'Harlow GmbH', domain: 'harlow.example' }],
    },
  ],
  [
    'a name and a post over the firm’s own block, with an initial in the address',
    'i. A. Tom Weber\nSachbearbeiter Beschaffung\n\nFernhaus Technik GmbH\nt.weber@fernhaus.example',
    { contacts: [{ name: 'Tom Weber', jobTitle: 'Sachbearbeiter Beschaffung', email: 't.weber@fernhaus.example' }] },
  ],
  [
    'what a visitor typed into a form',
    'Name: Ann Lee\nCompany: Harlow Marine\nEmail: office@harlow.example\nMessage: call me',
    { contacts: [{ name: 'Ann Lee', company: 'Harlow Marine' }], companies: [{ name: 'Harlow Marine', domain: 'harlow.example' }] },
  ],
  [
    'a firm’s team page',
    'Home\nTeam\nBen Orr\nHead of Sales\nben@harlow.example\n+1 503 555 0148\n\nCall us\n(503) 555-0100\ninfo@harlow.example',
    { companies: [{ name: 'Harlow', phone: '(503) 555-0100' }] },
  ],
  ['an article', 'News\nBy Jenna Marsh\nFish\ntips@news.example', { contacts: [{ name: 'tips@news.example' }] }],
  [
    'names with what hangs on them',
    'Dr. Maria Nunez, PhD\nHead of Procurement\nmn@harlow.example\n\nAnn (Annie) Lee\nBuyer\nal@harlow.example\n\nBen Orr, REALTOR®\nbo@harlow.example',
    { contacts: [{ name: 'Dr. Maria Nunez' }, { name: 'Ann Lee' }, { name: 'Ben Orr', jobTitle: 'REALTOR®' }] },
  ],
  [
    'a mail that was copied whole: the day of its header is no event',
    'From: Ann Lee <ann@harlow.example>\nSent: Monday, December 28, 2026 9:12 AM\nTo: me@quill.example\nSubject: Ice\n\nSee the quote.\n\nOn Sun, Dec 27, 2026 at 3:15 PM Bo wrote:\n> Hi',
    { events: [] },
  ],
  [
    'a person whose line has their own number, below that of the firm',
    'Phone 503-555-0142\nAnn Lee, Buyer, ann@harlow.example, 503-555-0100',
    { contacts: [{ name: 'Ann Lee', phone: '503-555-0100' }] },
  ],
  [
    'an address over two lines, below a signature',
    'Ann Lee\nBuyer\nHarlow Foods, Inc.\nann@harlow.example\n1180 Pier Street, Suite 4\nAstoria, OR 97103',
    { companies: [{ name: 'Harlow Foods, Inc.', address: '1180 Pier Street #4', city: 'Astoria', state: 'OR', zip: '97103' }] },
  ],
  [
    'an address between strokes',
    'Ann Lee | Buyer | ann@harlow.example\nHarlow Foods, Inc. | 22 Quay Rd | Astoria, OR 97103 | 503-555-0142',
    { companies: [{ name: 'Harlow Foods, Inc.', address: '22 Quay Rd', city: 'Astoria' }] },
  ],
  [
    'an address card',
    'Tolland Ice Works Inc.\n12 Main Street, Rockland, ME 04841',
    {
      companies: [{ name: 'Tolland Ice Works Inc.', address: '12 Main Street', city: 'Rockland', state: 'ME', zip: '04841' }],
      contacts: [],
      notes: [],
    },
  ],
  [
    'the people of a header',
    'To: "Marsh, Ida" <ida@marsh.example>; b@gmail.com',
    {
      contacts: [
        { name: 'Ida Marsh', email: 'ida@marsh.example' },
        { name: 'b@gmail.com', email: 'b@gmail.com' },
      ],
    },
  ],
  [
    'the people of a page, whose names stand over their addresses',
    'Our Team\nAnn Lee\nSales Director\nann@harlow.example\n503 555 0101\nBen Orr\nBuyer\nben@harlow.example',
    {
      contacts: [
        { name: 'Ann Lee', email: 'ann@harlow.example', jobTitle: 'Sales Director', phone: '503 555 0101' },
        { name: 'Ben Orr', email: 'ben@harlow.example', jobTitle: 'Buyer' },
      ],
    },
  ],
  [
    'rows of a sheet without their heading',
    'ann@harlow.example\tAnn Lee\tBuyer\tHarlow Ltd\nben@harlow.example\tBen Orr\tCFO\tHarlow Ltd',
    {
      contacts: [
        { name: 'Ann Lee', email: 'ann@harlow.example', jobTitle: 'Buyer', company: 'Harlow Ltd' },
        { name: 'Ben Orr', email: 'ben@harlow.example', jobTitle: 'CFO', company: 'Harlow Ltd' },
      ],
    },
  ],
  [
    'two people on one line',
    'Meet Our Team\nAnn Lee (ann@harlow.example) and Ben Orr (ben@orme.example)\nCal Roe - cal@orme.example - +47 22 33 44 55',
    {
      contacts: [
        { name: 'Ann Lee', email: 'ann@harlow.example' },
        { name: 'Ben Orr', email: 'ben@orme.example' },
        { name: 'Cal Roe', email: 'cal@orme.example', phone: '+47 22 33 44 55' },
      ],
    },
  ],
  [
    'people whom a sentence names',
    'Could you meet Ann Lee (ann@orme.example) and Bo Roe <bo.roe@orme.example>?\nOr ask Ida Orr at ida@marsh.example, or the Harlow Team (info@harlow.example).',
    {
      contacts: [
        { name: 'Ann Lee', email: 'ann@orme.example' },
        { name: 'Bo Roe', email: 'bo.roe@orme.example' },
        { name: 'Ida Orr', email: 'ida@marsh.example' },
        { name: 'info@harlow.example', email: 'info@harlow.example' },
      ],
    },
  ],
  [
    'a German mail with its headers, and an address without umlauts',
    'Von: Jörg Müller <joerg.mueller@kaelte.example>\nGesendet: Montag, 4. Januar 2027 10:12\nAn: Ann Holt <ann@quill.example>\nBetreff: AW: Angebot\n\nHallo Ann,\nanbei die Bestellung.\n\nJörg Müller\nEinkaufsleiter\nKälte & Söhne KG',
    {
      companies: [{ name: 'Kälte & Söhne KG', domain: 'kaelte.example' }, { name: 'Quill' }],
      contacts: [{ name: 'Jörg Müller', email: 'joerg.mueller@kaelte.example', jobTitle: 'Einkaufsleiter' }, { name: 'Ann Holt' }],
      events: [],
    },
  ],
  [
    'a name with accents over the firm’s block, whose address has none',
    'José Núñez\nComprador\n\nFrío Norte S.L.\n12 rue de la Paix, 75002 Paris\njose.nunez@frionorte.example',
    {
      contacts: [{ name: 'José Núñez', email: 'jose.nunez@frionorte.example', jobTitle: 'Comprador' }],
      companies: [{ name: 'Frío Norte S.L.', address: '12 rue de la Paix', city: 'Paris', zip: '75002' }],
    },
  ],
  [
    'a firm without a legal form at a shorter address, and the mobile of its person',
    'Bo Tarn\nOperations Manager\nTarn Ice Works\nO: 503-555-0142 C: 503-555-0199\nbo@tarnice.example',
    {
      contacts: [{ name: 'Bo Tarn', phone: '503-555-0142', mobile: '503-555-0199', company: 'Tarn Ice Works' }],
      companies: [{ name: 'Tarn Ice Works', domain: 'tarnice.example', phone: '503-555-0142' }],
    },
  ],
  [
    'names under their addresses, which could be anybody’s',
    'k17@harlow.example\nAnn Lee\nk18@harlow.example\nBen Orr',
    {
      contacts: [
        { name: 'k17@harlow.example', email: 'k17@harlow.example' },
        { name: 'k18@harlow.example', email: 'k18@harlow.example' },
      ],
    },
  ],
  [
    'an inquiry that names its writer at one place and their address at another',
    'Hello, I am Peter Schmitz from Schmitz Transport and we need 200 loggers. Please write to peter@schmitz.example.',
    { contacts: [{ name: 'Peter Schmitz', email: 'peter@schmitz.example' }] },
  ],
  [
    'a signature from Japan',
    '株式会社日本製鋼\n営業部 部長\n山田 太郎\nyamada@nihon.example',
    { contacts: [{ name: '山田 太郎', email: 'yamada@nihon.example' }] },
  ],
  [
    'a site’s page about its firm, with its menu',
    'Home About Services Contact\n\nFernhaus Technik GmbH\nHafenstraße 12, 26121 Oldenburg\n\nTelefon: +49 441 123456\ninfo@fernhaus.example',
    {
      companies: [{ name: 'Fernhaus Technik GmbH', domain: 'fernhaus.example' }],
      contacts: [expect.objectContaining({ name: 'info@fernhaus.example' })],
    },
  ],
  [
    'notes of a call, whose next one is on a day near them',
    'We had a call on Monday at 9am about forty seats.\nNext call on Thursday at 3pm.',
    { events: [{ title: 'Next call on Thursday at 3pm.', date: '2026-12-31', time: '15:00' }] },
  ],
  [
    'a mail of two days ago, with what gateway and lawyers add',
    'From: Bo Moe <bo@moe.example>\nSent: Thursday, December 24, 2026 9:12 AM\nSubject: Ice\n\nCAUTION: This email originated from outside of the organization. Do not click links or open attachments unless you know the sender.\n\nCan we talk on Monday at 10:30am? The call tomorrow at 3pm is off.\n\nThis email is confidential. If you are not the intended recipient, please delete it.',
    {
      notes: [{ text: 'Can we talk on Monday at 10:30am? The call tomorrow at 3pm is off.' }],
      events: [{ title: 'Can we talk on Monday at 10:30am?', date: '2026-12-28', time: '10:30' }],
    },
  ],
  [
    'a firm as maps and directories list it',
    'Rocky Peak Roofing\n4.7\n(132)\nRoofing contractor\n1420 Pearl St, Boulder, CO 80302\nOpen ⋅ Closes 5 PM\n(303) 555-0142\nrockypeakroofing.example',
    {
      companies: [{ name: 'Rocky Peak Roofing', domain: 'rockypeakroofing.example', address: '1420 Pearl St', phone: '(303) 555-0142' }],
      contacts: [],
    },
  ],
  [
    'a list of people with their numbers alone',
    'Front Desk 503-555-0100\nAnn Lee - 503-555-0142\n\nBo Orr\nMobile: +44 7700 900123',
    {
      contacts: [
        { name: 'Ann Lee', phone: '503-555-0142' },
        { name: 'Bo Orr', phone: '+44 7700 900123' },
      ],
    },
  ],
  [
    'the plain text of a mail, with its bold words, copies of links and a short address in a block of its own',
    '*Emma Thompson-Hall* | Account Manager\n*Hall & Associates*\n\nT: 020 7946 0123\nemma.th@hallassoc.example <emma.th@hallassoc.example>\nwww.hallassoc.example<http://www.hallassoc.example/>',
    {
      companies: [{ name: 'Hall & Associates', domain: 'hallassoc.example', phone: '020 7946 0123' }],
      contacts: [{ name: 'Emma Thompson-Hall', email: 'emma.th@hallassoc.example', jobTitle: 'Account Manager' }],
    },
  ],
  [
    'firms that an AI listed, and a place that ends as firms do',
    'Here are two:\n1. **Acme Plumbing** – acmeplumbing.example – Boulder, CO\n2. **Peak & Sons** (peakhvac.example), Golden, CO\n\nDenver, CO',
    {
      companies: [
        { name: 'Acme Plumbing', domain: 'acmeplumbing.example' },
        { name: 'Peak & Sons', domain: 'peakhvac.example' },
      ],
    },
  ],
  [
    'somebody’s address, with their number below it',
    'Joe Baker\n12 Main St, Bath, ME 04530\n(207) 555-0142',
    { contacts: [{ name: 'Joe Baker', phone: '(207) 555-0142' }] },
  ],
  [
    'firms whose websites are pages on Facebook',
    'Company\tWebsite\nHarlow Bakery\thttps://www.facebook.com/harlowbakery\nOrme Salon\thttps://www.facebook.com/ormesalon',
    {
      companies: [
        { name: 'Harlow Bakery', domain: 'facebook.com/harlowbakery' },
        { name: 'Orme Salon', domain: 'facebook.com/ormesalon' },
      ],
    },
  ],
  ['a column of names', 'Company\nOrme, Inc.\nTolland Ice', { companies: [{ name: 'Orme, Inc.' }, { name: 'Tolland Ice' }], contacts: [] }],
  [
    'a day before its month',
    'We meet on 31/12/2027 at 10:00.',
    { events: [{ title: 'We meet on 31/12/2027 at 10:00.', date: '2027-12-31', time: '10:00' }] },
  ],
  [
    'somebody with their firm and number, as one types it',
    'Ann Lee, Harlow Marine, 503-555-0142\n\nBen Orr\nPelican Cove\n503-555-0143',
    {
      companies: [{ name: 'Harlow Marine' }, { name: 'Pelican Cove' }],
      contacts: [
        { name: 'Ann Lee', phone: '503-555-0142', company: 'Harlow Marine' },
        { name: 'Ben Orr', phone: '503-555-0143', company: 'Pelican Cove' },
      ],
    },
  ],
  [
    'a small firm that writes from Gmail',
    'Bo Orr\nOwner\nOrr & Sons Plumbing\n(617) 555-0188\norrplumbing@gmail.com',
    { companies: [{ name: 'Orr & Sons Plumbing' }], contacts: [{ name: 'Bo Orr', company: 'Orr & Sons Plumbing' }] },
  ],
  [
    'a name with an umlaut over a post that its firm made up, whose address stands below the firm',
    'Urs Zürcher\nInnendienst\nDirektwahl +41 44 555 01 12\n\nAlpenkühl AG\nNatel 079 555 01 12\nurs.zuercher@alpenkuehl.example',
    { contacts: [{ name: 'Urs Zürcher', phone: '+41 44 555 01 12', company: 'Alpenkühl AG' }] },
  ],
  [
    'a French signature: nobody answers for the firm on the mobile',
    'Léa Roux\nAcheteuse\nGlacière SARL\nTél. : 04 78 55 50 12\nPort. : 06 12 34 56 78\nlea@glaciere.example',
    {
      companies: [{ name: 'Glacière SARL', phone: '04 78 55 50 12' }],
      contacts: [{ name: 'Léa Roux', phone: '04 78 55 50 12', mobile: '06 12 34 56 78' }],
    },
  ],
  [
    'a chat: when it was written is no event, and its tomorrow is the day after',
    '[26.12.26, 14:03:12] Jörg Müller: Can we talk tomorrow at 10:30?\n[2:05 PM, 12/26/2026] Tom: Sure, call me',
    { events: [{ title: 'Can we talk tomorrow at 10:30?', date: '2026-12-27', time: '10:30' }] },
  ],
  [
    'an invitation, which is called after what it is about',
    'Topic: Harlow demo\nTime: Jan 12, 2027 10:00 AM\nJoin the meeting',
    { events: [{ title: 'Harlow demo', date: '2027-01-12', time: '10:00' }] },
  ],
  [
    'a day at the end of the sentence before',
    'Danke für das Angebot vom 12.12.2026. Können wir am 14.01.2027 um 10:30 Uhr telefonieren?',
    { events: [{ title: 'Können wir am 14.01.2027 um 10:30 Uhr telefonieren?', date: '2027-01-14', time: '10:30' }] },
  ],
  [
    'a form that asks for first and last name apart',
    'Vorname: Ida\nNachname: Weiß\nFirma: Nordfrost GmbH\nE-Mail: einkauf@nordfrost.example\nNachricht: Bitte um ein Angebot.',
    { contacts: [{ name: 'Ida Weiß', email: 'einkauf@nordfrost.example', company: 'Nordfrost GmbH' }] },
  ],
  [
    'a mail as its reading pane shows it: when it came is no event',
    'Ann Lee\nThu 12/24/2026 9:14 AM\nTo: Tom Hall\n\nCan we talk on Monday at 10:30am?',
    { events: [{ title: 'Can we talk on Monday at 10:30am?', date: '2026-12-28', time: '10:30' }] },
  ],
  [
    'a booking that names nothing but its time',
    'Invitee:\nAnn Lee\n\nEvent Date/Time:\n10:00am - Thursday, January 14, 2027',
    { events: [{ title: 'Meeting', date: '2027-01-14', time: '10:00' }] },
  ],
  [
    'a French form, whose Nom is the surname',
    'Nom : Roux\nPrénom : Léa\nE-mail : achats@glaciere.example\nMessage : Merci de nous rappeler.',
    { contacts: [{ name: 'Léa Roux', email: 'achats@glaciere.example' }] },
  ],
  [
    'notes of a call with a line of those who took part',
    'Harlow Marine - discovery\nAttendees: Ann Lee (VP Ops), Ben Orr (IT), Tom Hall\n\nThey still write the temperatures by hand.',
    { companies: [], contacts: [], notes: [{ text: 'They still write the temperatures by hand.' }] },
  ],
  [
    'notes in points, all of them',
    'Harlow Marine, discovery\n\nPain points\n- Manual logs\n- Lost two shipments\n\nNext steps\n- Tom: send the proposal by Friday',
    { notes: [{ text: expect.stringMatching(/^Harlow Marine, discovery[^]*Lost two shipments[^]*Friday$/) }] },
  ],
  [
    'a letter, whose firm ends it',
    'We would like a quote for the new store in Newport.\n\nKind regards,\nBen Orr\nHead of Procurement\nPelican Cove Cannery',
    { companies: [{ name: 'Pelican Cove Cannery' }], contacts: [{ name: 'Ben Orr', company: 'Pelican Cove Cannery' }] },
  ],
  [
    'a list of people with their posts',
    'Ann Lee\nChief Executive Officer\nBen Orr\nChief Financial Officer',
    {
      companies: [],
      contacts: [
        { name: 'Ann Lee', jobTitle: 'Chief Executive Officer' },
        { name: 'Ben Orr', jobTitle: 'Chief Financial Officer' },
      ],
    },
  ],
  [
    'a directory, whose firms stand over the people to ask for',
    'Member directory\nHalden Dairy\nContact: Tom Baker (Plant Manager)\nPhone: (312) 555-0101\nEmail: tom@haldendairy.example\n\nSato Foods\nContact: Yuki Sato\nPhone: (312) 555-0102\nEmail: office@satofoods.example',
    {
      contacts: [
        {
          name: 'Tom Baker',
          email: 'tom@haldendairy.example',
          jobTitle: 'Plant Manager',
          company: 'Halden Dairy',
          phone: '(312) 555-0101',
        },
        { name: 'Yuki Sato', email: 'office@satofoods.example', company: 'Sato Foods', phone: '(312) 555-0102' },
      ],
    },
  ],
  [
    'a firm beside its department',
    'i.A. Dr. Lena Vogel\n\nVogel Käse GmbH | Einkauf\nTel.: 089 123456-12\nlena.vogel@vogelkaese.example',
    { contacts: [{ name: 'Dr. Lena Vogel', jobTitle: 'Einkauf', company: 'Vogel Käse GmbH' }] },
  ],
  ['a call to action, which is no name', 'Call Ann at 503-555-0142 or ann@harlow.example', { contacts: [{ name: 'ann@harlow.example' }] }],
  ['a column of links', 'harlow.example\norme.example\nhttps://marsh.example/a', { companies: [], contacts: [], notes: [], events: [] }],
];
test.each(cases)('%s', (_, text, found) => expect(extract({ text, sourceUrl: 'https://www.linkedin.com/feed' }, now)).toMatchObject(found));

test('neither the user nor a colleague is somebody new, nor is their own firm', () => {
  const text =
    'From: Ida Orr <ida@quill.example>\nTo: Me <me@quill.example>; Ann Lee <ann@harlow.example>\nSubject: Ice\n\nSee the quote.\n\nIda Orr\nQuill Cold GmbH\n503-555-0101';
  const { contacts, companies } = extract({ text }, now, ['me@quill.example', 'me@gmail.com']);
  expect(contacts).toMatchObject([{ name: 'Ann Lee' }]);
  expect(companies).toEqual([{ name: 'Harlow', domain: 'harlow.example' }]);
  expect(extract({ text: 'Bo Moe <bo@gmail.com>' }, now, ['me@gmail.com']).contacts).toMatchObject([{ name: 'Bo Moe' }]);
});

test('what a forwarded mail is about is nobody’s post', () => {
  const head = 'From: Dana Moe <dana@moe.example>\nDate: Mon, Dec 28, 2026 at 9:12 AM\nSubject: New buyer\nTo: Me <me@quill.example>\n';
  const { contacts } = extract({ text: `${head}Cc: Raj Patel <raj@moe.example>\n\nHello` }, now, ['me@quill.example']);
  expect(contacts).toEqual([
    { name: 'Dana Moe', email: 'dana@moe.example' },
    { name: 'Raj Patel', email: 'raj@moe.example' },
  ]);
});

test('contact cards give their people, whichever phone wrote them', () => {
  const text = [
    'BEGIN:VCARD\nVERSION:3.0\nN:Lee;Ann;;Dr.;\nFN:Dr. Ann Lee\nORG:Lark Foods\\, Inc.;Purchasing\nTITLE:Buyer',
    'TEL;type=FAX:+1 415 555 0100\nitem1.TEL;type=CELL;type=pref:+1 415 555 0134\nEMAIL;type=pref:ann@larkfoods.example\nEND:VCARD',
    'BEGIN:VCARD\r\nVERSION:2.1\r\nN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:M=C3=BCl=\r\nler;Jens;;;\r\nTEL;CELL:+491715550199',
    'PHOTO;ENCODING=BASE64;JPEG:/9j/4AAQ\r\n SkZJRg==\r\n\r\nEND:VCARD',
  ].join('\n');
  expect(extract({ text }, now)).toMatchObject({
    contacts: [
      { name: 'Ann Lee', email: 'ann@larkfoods.example', phone: '+1 415 555 0134', jobTitle: 'Buyer', company: 'Lark Foods, Inc.' },
      { name: 'Jens Müller', phone: '+491715550199' },
    ],
    companies: [{ name: 'Lark Foods, Inc.', domain: 'larkfoods.example' }],
  });
});

test('a clip without a company of its own is about the one whose page it is from', () => {
  expect(
    extract({ text: 'We are hiring cold store staff in Newport now.', sourceUrl: 'https://jobs.pelican-cove.example/1' }, now).companies,
  ).toEqual([{ name: 'Pelican Cove', domain: 'pelican-cove.example' }]);
});

test('an hour in another zone is kept on this computer’s clock', () => {
  const time = new Date('2027-12-31T09:00Z').toTimeString().slice(0, 5);
  expect(eventsIn('We meet on 31/12/2027 at 10:00 CET.', new Date(2027, 11, 1))).toMatchObject([{ time }]);
});
