import { rawLines } from '#core/shared/raw-lines.ts';

/** For each field, the headings under which sheets bring it; the first that fits counts. */
export type Headings = readonly (readonly [field: string, heading: RegExp])[];

/** The fields of an account. The first two tell whether a row of a sheet is the heading of an account list. */
export const _ACC_SYN: Headings = [
  [
    'companyName',
    /^(?:company|account|organi[sz]ation|business|firm|client|customer|supplier|vendor|employer|exhibitor)(?: ?name)?$|^name$/i,
  ],
  ['companyUrl', /^(?:company )?(?:web ?site|web ?page|web|url|domain|home ?page|www)(?: ?(?:url|address|name))?$/i],
  ['companyLinkedinUrl', /^(?:company )?linked ?in(?: ?(?:company )?(?:url|page|profile))?$/i],
  ['companyPhone', /^(?:company |main |office )?(?:tele)?phone(?: ?(?:number|no\.?|#))?$|^tel\.?$/i],
  ['companyAddress', /^(?:company |street |hq )?address(?: ?(?:line )?1)?$|^street$/i],
  ['companyCity', /^(?:company |hq )?(?:city|town)$/i],
  ['companyState', /^(?:company |hq )?(?:state|province|region|county)$/i],
  ['companyZip', /^(?:company )?(?:zip|postal|post)(?: ?code)?$/i],
  ['companyCountry', /^(?:company |hq )?country$/i],
  ['companyIndustry', /^(?:company )?(?:industry|sector|vertical)$/i],
  ['companyRevenue', /^(?:company |annual )?(?:revenue|turnover|sales)$/i],
  ['companyEmployees', /^(?:(?:number|no\.?|#) of )?(?:employees|staff)$|^(?:employee count|headcount|size)$/i],
  ['companyDescription', /^(?:company )?(?:description|about|summary)$/i],
];

/** The columns of a list of people, or of the companies that they work for. */
const listHeadings: Headings = [
  ['email', /^(?:(?:work|business|contact|attendee|client|customer) )?e-?mail(?: ?(?:address|id|1))?$/i],
  ['firstName', /^(?:first|given|fore) ?name$|^first$/i],
  ['lastName', /^(?:last|family) ?name$|^(?:last|surname)$/i],
  [
    'name',
    /^(?:(?:full|contact|attendee|participant|guest|person) ?)?name$|^last(?: ?name)?, ?first(?: ?name)?$|^(?:contact|attendee|participant|guest|person|who)$/i,
  ],
  ['jobTitle', /^(?:(?:job|position) ?)?title$|^(?:role|position|function|designation)$/i],
  ['company', /^(?:company|account|organi[sz]ation|employer|firm|business|client|customer|exhibitor)(?: ?name)?$/i],
  ['companyUrl', _ACC_SYN[1]![1]],
  ['linkedIn', /^(?:(?:person|contact|profile) )?linked ?in(?: (?:profile|page))?(?: (?:url|link|address))?$/i],
  ['companyIndustry', /^(?:company )?(?:industry|sector|vertical)$/i],
  [
    'phone',
    new RegExp(
      rawLines`
        ^(?:(?:work|direct|mobile|cell) ?)*(?:tele)?phone(?: ?(?:number|no\.?|#))?$|^(?:tel\.?|mobile|cell)$|
        ^contact (?:number|no\.?)$|^direct (?:line|dial|number)$
      `,
      'i',
    ),
  ],
];

const dealHeadings: Headings = [
  ['name', /^(?:deal|opportunity|opp)(?: ?name)?$|^title$/i],
  ['company', /^(?:company|account|organi[sz]ation|client|customer)(?: ?name)?$/i],
  ['amount', /^(?:(?:deal|contract) ?)?(?:amount|value|size)$/i],
  ['closeDate', /^(?:expected )?clos(?:e|ing)(?: ?date)?$/i],
  ['stage', /^(?:(?:deal|sales) ?)?(?:stage|phase)$/i],
  ['contactName', /^(?:(?:primary|main) )?contact(?: ?(?:name|person))?$/i],
  ['contactEmail', /^contact(?:'s|’s)? e-?mail(?: ?address)?$/i],
  ['businessType', /^(?:(?:deal|opportunity|business) ?)?type$/i],
  ['owner', /^(?:(?:deal|opportunity) ?)?owner$|^(?:sales ?)?rep(?:resentative)?$|^sales ?person$/i],
  ['startedAt', /^(?:date )?(?:created?|opened|started)(?: ?(?:date|on|at))?$|^(?:start|opening|creation) ?date$/i],
  ['lostReason', /^(?:closed )?(?:lost|loss) reason$|^reason (?:lost|for loss)$/i],
];

/** Where somebody found them. */
const source = ['source', /^source$/i] as const;

/** On a person the site of their company goes by another name. */
const people: Headings = [
  ['mobile', /^(?:(?:tele)?phone|tel\.?)\W+(?:mobile|cell)\W*$|^(?:mobile|cell)(?: ?phone)?(?: ?(?:number|no\.?))?$/i],
  ...listHeadings.map(([field, heading]) => [field === 'companyUrl' ? 'url' : field, heading] as const),
  [
    'altEmail',
    new RegExp(
      rawLines`
        ^(?:second(?:ary)?|other|additional|alternat(?:e|ive)|private?|personal|home) e-?mail(?: ?address(?:es)?)?$|
        ^e-?mail (?:\(?2\)?(?: address| - value)?|\(?privat\)?)$
      `,
      'i',
    ),
  ],
  ['personCity', /^(?:city|town)$/i],
  ['nam', /^(?:(?:contact|account) ?)?owner$|^account ?manager$/i],
  ['name', /^lead$/i],
  ['leadScore', /^score$/i],
  source,
];
const companies: Headings = [
  ..._ACC_SYN,
  ['accountOwner', /^(?:(?:account|company) )?(?:owner|manager)$|^(?:sales ?)?rep(?:resentative)?$/i],
  ['companyIndustry', /^branch$|^line of business$/i],
  source,
];
/** What a thing costs its seller is no price. */
const products: Headings = [
  ['name', /^(?:product|item|article|service)(?: ?(?:name|title))?$|^(?:name|title)$/i],
  ['sku', /^sku$|^(?:product|item|article|part|model) ?(?:code|number|no\.?|#|id)$/i],
  ['price', /^(?:(?:list|unit|retail|sales?|selling|net|standard) ?)?price(?: (?:each|per unit|net))?$|^(?:msrp|rrp)$/i],
  ['category', /^(?:(?:product|item) ?)?(?:category|group|family|line)$/i],
  ['description', /^(?:(?:product|item) ?)?(?:description|details|specifications?)$/i],
];
const byType: { [type: string]: Headings } = {
  company: companies,
  contact: people,
  lead: people,
  opportunity: dealHeadings,
  product: products,
};
const passedOnBy: { [type: string]: readonly string[] } = {};
/**
 * What the columns of a pack's own records are called. A sheet may bring more than such a record holds: the pack passes those
 * fields on, as the rooms of a home that is listed, and takes them in `afterImport`.
 */
export function addHeadings(type: string, headings: Headings, passedOn: readonly string[] = []): void {
  byType[type] = headings;
  passedOnBy[type] = passedOn;
}
export const passedOnFrom = (type: string): readonly string[] => passedOnBy[type] ?? [];

/** What a club or a newsletter calls its people. Beside their names, such a column tells whether they belong to it. */
const membersName: Headings = [['name', /^(?:member|subscriber|supporter|patron|donor)$/i]];
const vagueByType: { [type: string]: Headings } = { contact: membersName, lead: membersName };
/** Headings that count only where no other column has the field. */
export function addVagueHeadings(type: string, headings: Headings): void {
  vagueByType[type] = headings;
}

/** A column of names alone. It holds whole ones, unless another column has the other half. */
const plainNames = 'name|nom|nombre|nome|naam|na[mv]n|氏名|お?名前';
const plainName = new RegExp(`^\\s*(?:${plainNames})\\s*$`, 'i');
export const isPlainName = (header: string): boolean => plainName.test(header);

/** What sheets from other countries call these columns. */
const abroad: readonly (readonly [english: string, words: string])[] = [
  ['name', plainNames],
  [
    'email',
    rawLines`
      e-mail-?adress?e?|e-?mail (?:geschäftlich|dienstlich|professionnel)|adresse e-?mail|courriel|correo(?: electrónico)?|
      e-?post(?:adress?e?)?|mail(?:adresse)?|
      e?メール(?:アドレス)?
    `,
  ],
  ['full name', '(?:nach|familien)?name, ?vorname|vor- und nachname|nom complet|nombre completo|nome completo|teilnehmer(?:in)?'],
  ['first name', 'vorname|prénom|voornaam|fornavn|förnamn|名'],
  ['last name', 'nachname|familienname|nom de famille|apellidos?|cognome|achternaam|sobrenome|etternavn|efternavn|efternamn|姓'],
  ['job title', 'funktion|stelle|berufsbezeichnung|fonction|poste|cargo|puesto|ruolo|functie|stilling|befattning|役職'],
  [
    'company',
    rawLines`
      firma|firmenname|unternehmen|kunde(?:nname)?|société|raison sociale|ragione sociale|razón social|entreprise|empresa|
      azienda|bedrijf|företag|virksomhed|bedrift|aussteller|exposant|expositor|espositore|
      (?:会社|企業|取引先|顧客|法人)名|社名|取引先
    `,
  ],
  [
    'website',
    'webseite|internet(?:seite|adresse|auftritt)?|site (?:web|internet)|sitio web|sito(?: web)?|hjemmeside|hemsida|nettside|ホームページ|ウェブサイト',
  ],
  ['mobile', 'mobil(?:telefon|nummer)?|handy(?:nummer)?|portable|móvil|celular|cellulare|mobiel|携帯(?:電話)?(?:番号)?'],
  [
    'phone',
    rawLines`
      telefon(?:nummer|e)?(?: (?:geschäftlich|dienstlich|büro))?|tél(?:éphone|\.)?|teléfono|telefono|telefone|telefoon(?:nummer)?|
      rufnummer|
      電話(?:番号)?
    `,
  ],
  ['city', 'ort|stadt|ville|ciudad|città|cidade|plaats|woonplaats|市区町村'],
  ['industry', 'branche|secteur|sector|settore|bransch|bransje|業種|業界'],
  ['address', 'adresse|anschrift|straße|strasse|rue|dirección|indirizzo|adres|adress|住所'],
  ['zip', '(?:plz|postleitzahl)(?:[ ,]+(?:und |& )?(?:wohn)?ort)?|code postal|código postal|c\\.?p\\.?|postnummer|postnr\\.?|郵便番号'],
  ['state', 'bundesland|kanton|provincia|都道府県'],
  ['country', 'land|pays|país|paese'],
  ['revenue', "(?:jahres)?umsatz|chiffre d[’']affaires|facturación|fatturato|omzet|omsætning|omsetning|omsättning|ingresos|売上高?|年商"],
  ['employees', 'mitarbeiter(?:zahl)?|beschäftigte|effectifs?|empleados|dipendenti|medewerkers|ansatte|anställda|(?:従業|社)員数'],
  ['amount', '(?:auftrags)?wert|betrag|montant|importe|importo|bedrag|beløp|belopp|金額'],
  ['deal', '(?:verkaufs|vertriebs)chance|(?:deal|opportunity)-?name|opportunité|oportunidad|opportunità|verkoopkans'],
  [
    'owner',
    rawLines`
      verantwortlich(?:er)?|zuständig|inhaber|(?:kunden|vertriebs)?betreuer(?:in)?|vertriebsmitarbeiter(?:in)?|
      außendienst(?:ler|mitarbeiter)?|responsable(?: commercial)?|commercial|responsabile|(?:kunde)?ansvarlig|sælger|säljare
    `,
  ],
  ['source', 'quelle|herkunft|origine|fuente|origen|provenienza|bron|kilde|källa'],
  ['created', 'erstellt(?: am)?|angelegt(?: am)?|erstellungsdatum|créée?(?: le)?|fecha de creación'],
  ['stage', '(?:deal|verkaufs|vertriebs)phase|étape|etapa|fase'],
  ['contact', 'ansprechpartner(?:in)?|kontakt(?:person)?|contactpersoon|contacto|contatto|担当者名?'],
  ['product', '(?:artikel|produkt)?bezeichnung|artikel(?:name)?|produkt(?:name)?|désignation|produit|producto|prodotto'],
  ['sku', 'art(?:ikel|\\.)?[- ]?(?:nr|nummer)\\.?|référence|réf\\.?|referencia|codice(?: articolo)?|artikelnummer'],
  [
    'price',
    rawLines`
      (?:listen|verkaufs|stück|einzel|netto)?preis(?: netto)?|vk(?:[- ]preis)?(?: netto)?|uvp|prix(?: unitaire)?(?: ht)?|precio|
      prezzo|prijs
    `,
  ],
  ['category', 'kategorie|(?:waren|produkt)gruppe|catégorie|categoría|categoria'],
  ['description', 'beschreibung|descripción|descrizione'],
  ['question', 'fragen?|kennzahl(?:en)?|questions|pregunta|domanda|vraag'],
  ['section', 'abschnitt|gruppe|rubrik|rubrique|groupe|sección|sezione'],
  ['lost reason', '(?:verlust|absage)grund|raison de (?:la )?perte|motivo de pérdida|tabsårsag'],
  ['close date', '(?:geplanter )?abschluss(?:datum)?|date de clôture|fecha de cierre'],
];
type Meaning = readonly [english: string, words: RegExp];
const meaning = ([english, words]: readonly [string, string]): Meaning => [english, new RegExp(`^(?:${words})$`, 'iu')];
const foreign = abroad.map(meaning);

/** What the stages of a deal are called there; one that is won or lost would else count as open. */
const foreignStages = (
  [
    ['Closed Won', '(?:abgeschlossen (?:und )?)?gewonnen|gagnée?|ganad[oa]|vint[oa]|vunn(?:en|et)|vundet'],
    ['Closed Lost', '(?:abgeschlossen (?:und )?)?verloren|perdue?|perdid[oa]|pers[oa]|förlorad|tapt|tabt'],
    ['Proposal', 'angebot(?: (?:erstellt|versendet|abgegeben))?|offre|oferta|offerta|offerte|tilbud|offert'],
    ['Negotiation', '(?:in )?verhandlung|négociation|negociación|negoziazione|onderhandeling|forhandling|förhandling'],
  ] as const
).map(meaning);

const idOfCompany = new RegExp(
  rawLines`
    ^(?:account|company|customer|client|organi[sz]ation|kunden?|firmen?|debitoren?)[\s_.-]*
    (?:id|no|nr|number|nummer|key)\.?$
  `,
  'i',
);
/** A column such as "Account-ID" or "Kunden-Nr.", by which the sheets of another system hang together. The app's own are named like `companyId`. */
export const isCompanyLink = (header: string): boolean => !/^[a-z][A-Za-z]*$/.test(header) && idOfCompany.test(header.trim());

/** The column that holds the tags of a record. */
export const isTagsName = (header: string): boolean =>
  /^(?:tags|schlagw[oö]rter|stichw[oö]rter|étiquettes|etiquetas)$/i.test(header.trim());

/** The column that tells of a deal whether it is open, won or lost. */
export const isStatusName = (header: string): boolean => /^(?:(?:deal|opportunity)\W*)?status$/i.test(header.trim());

export function stageAbroad(stage: string): string {
  const written = stage
    .trim()
    .normalize('NFC')
    .replace(/[\s_-]+/g, ' ');
  return foreignStages.find(([, names]) => names.test(written))?.[0] ?? stage;
}

export function fieldIn(headings: Headings, header: string): string {
  const written = header
    .trim()
    .normalize('NFKC')
    .replace(/[\s_]+/g, ' ')
    // What is required or sorted by carries a mark, and the answers to a form stand below its questions.
    .replace(/[ *:?↑↓▲▼]+$/, '')
    .replace(/^(?:what(?: is|['’]s) )?your (?=\p{L})/iu, '');
  const words = foreign.find(([, names]) => names.test(written))?.[0] ?? written;
  return headings.find(([, heading]) => heading.test(words))?.[0] ?? '';
}

/** Some systems name a column after its record: "Person - Email - Work", "Deal - Title". */
function withoutRecord(header: string, type: string): string {
  const [, record = '', rest = ''] = /^(person|organi[sz]ation|deal) - (.+?)(?: - work)?$/i.exec(header) ?? [];
  const isOwn = type === 'company' ? /^org/i.test(record) : type === 'opportunity' ? /^deal/i.test(record) : /^person/i.test(record);
  return isOwn ? rest : record ? `${record} ${rest}` : header;
}

/** A sum of "12" below "Revenue ($M)" is none of twelve dollars. */
const inThousands = /\([^()]*?(?:(?<![a-z])(?:[km]|mm|mn|mio|mil|bn|tsd|teur|thousands?|millions?|billions?)\.?(?![a-z])|000)[^()]*\)$/i;

const ofPeople = /^(?:primary|associated|mailing|business|organi[sz]ation|contact|lead|member) (?!status)/i;
const ofDeals = /^(?:primary|associated|lead|deal|opportunity) /i;

/**
 * What people and other systems' exports say more closely than is asked here: "Phone (direct)", "Billing City",
 * "State/Region", "E-mail 1 - Value". A lead's status there is none of the person.
 */
export function plainHeading(header: string, type: string): string {
  const about = type === 'company' ? /^(?:primary|billing|business|company|member) /i : type === 'opportunity' ? ofDeals : ofPeople;
  return withoutRecord(header.trim().replaceAll('_', ' '), type)
    .replace(/ *\([^()]*\)$/, (unit) => (inThousands.test(unit) ? unit : ''))
    .replace(/(?: 1 - (?:(?:value|name)$|(?=title$))| 1$)/i, ' ')
    .trimEnd()
    .replace(/^address 1 - /i, '')
    .replace(about, '')
    .replace(/ ?\/.*/, '');
}

/** The field that a heading brings for records of a type; empty when nobody can tell. */
export function fieldForHeading(header: string, type: string): string {
  return fieldIn(Object.hasOwn(byType, type) ? byType[type]! : [], header);
}

/** The field that a heading may bring where no other column does. */
export function vagueFieldFor(header: string, type: string): string {
  return fieldIn(Object.hasOwn(vagueByType, type) ? vagueByType[type]! : [], header);
}

/** Gives each column that has no field yet the one that its heading names, no field twice; "E-mail 1 - Value" counts where no heading says it plainly. */
export function fillMap(map: readonly string[], headings: Headings, headers: readonly string[]): string[] {
  const filled = [...map];
  for (const said of [headers, headers.map((header) => plainHeading(header, 'contact'))])
    for (const [at, header] of said.entries()) {
      const field = filled[at] ? '' : fieldIn(headings, header);
      // An "Account (IBAN)" is no company.
      const isNumber = field === 'company' && headers[at]!.includes('(');
      if (field && !isNumber && !filled.includes(field)) filled[at] = field;
    }
  return filled;
}

/**
 * What each column of a list of people or companies holds; empty for the others. Beside first names, a "Name" is the last
 * one, and the first one beside last names; beside a "Job title", a "Title" is "Mr." or "Dr.".
 */
export function _listMap(headers: readonly string[]): string[] {
  const namesJob = headers.some((header) => /^\s*job[ _]?title\s*$/i.test(header));
  const asked = headers.map((header) => (namesJob && /^\s*title\s*$/i.test(header) ? '' : header));
  const map = fillMap(
    headers.map(() => ''),
    listHeadings,
    asked,
  );
  const missing = ['firstName', 'lastName'].filter((half) => !map.includes(half));
  return map.map((field, at) => (missing.length === 1 && isPlainName(headers[at]!) ? missing[0]! : field));
}

/** No company's website, though the column may be called "URL". */
export const personsPage: RegExp = /^\S*linkedin\.com\/in\//i;
/** No person's, though the column may be called "LinkedIn". */
export const companysPage: RegExp = /^\S*linkedin\.com\/(?:company|school|showcase)\//i;

export interface ColumnKey {
  key: string;
  /** No field of an account: it is kept under a name made of the heading. */
  custom: boolean;
}

export function _accKeyFor(header: string): ColumnKey {
  const known = fieldIn(_ACC_SYN, header);
  if (known) return { key: known, custom: false };
  const name = header.trim().replace(/[^\p{L}\p{N}]+(.?)/gu, (_, next: string) => next.toUpperCase());
  return { key: name && `x_${name.charAt(0).toLowerCase()}${name.slice(1)}`, custom: true };
}

/**
 * The same for all columns of a sheet. Beside the company's, a plain "Name" is that of a person, who is none of its
 * fields; and what an export calls "Billing City" is the city where no other column is.
 */
export function _accKeysFor(headers: readonly string[]): ColumnKey[] {
  const keys = headers.map(_accKeyFor);
  const isPerson = (at: number): boolean => isPlainName(headers[at]!);
  const isNamed = keys.some(({ key }, at) => key === 'companyName' && !isPerson(at));
  return keys.map((found, at) => {
    if (isNamed && isPerson(at)) return { key: '', custom: true };
    const plain = found.custom && !headers[at]!.includes('(') && fieldIn(_ACC_SYN, plainHeading(headers[at]!, 'company'));
    return plain && !keys.some(({ key }) => key === plain) ? { key: plain, custom: false } : found;
  });
}
