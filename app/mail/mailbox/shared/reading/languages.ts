/** What mail programs write around a quoted mail, in the languages that the app's users get mail in. */

import { rawLines } from '#core/shared/raw-lines.ts';

const written: Record<string, string> = {
  from: `from|von|de|da|van|från|fra|lähettäjä|od|от|від|kimden|gönderen|feladó|de la|από|מאת|من|发件人|寄件者|差出人|보낸 사람`,
  sent: `sent|gesendet|envoyé|envoyé le|enviado|enviada|enviado el|enviado em|enviada em|inviato|verzonden|skickat|sendt|lähetetty|wysłano|
    wysłane|odesláno|odoslané|poslano|отправлено|надіслано|gönderildi|elküldve|trimis|στάλθηκε|נשלח|تاريخ الإرسال|发送时间|寄件日期|送信日時|
    보낸 날짜`,
  date: 'date|datum|fecha|data|dato|päivämäärä|дата|tarih|dátum|ημερομηνία|תאריך|التاريخ|日期|日時|日付|날짜',
  to: 'to|an|à|para|a|aan|till|til|vastaanottaja|do|komu|кому|kime|címzett|către|προς|אל|إلى|收件人|收件者|宛先|받는 사람',
  cc: 'cc|kopie|copie à|kopia|kopi|kopio|dw|копия|копія|bilgi|másolatot kap|κοιν|עותק|نسخة|抄送|副本|참조',
  bcc: 'bcc',
  subject: `subject|betreff|objet|asunto|oggetto|assunto|onderwerp|ämne|emne|aihe|temat|předmět|predmet|тема|konu|tárgy|subiect|θέμα|נושא|
    الموضوع|主题|主旨|件名|제목`,
  'reply-to': 'reply-to|antwort an|répondre à|responder a|rispondi a',
  importance: 'importance|priorität|wichtigkeit',
  attachments: 'attachments|anlagen|anhänge|pièces jointes|datos adjuntos|allegati|bijlagen',
};
const keys = new Map(Object.entries(written).flatMap(([key, names]) => names.split(/\|\s*/).map((name) => [name, key] as const)));

/** The English name of the mail header that a line begins with; empty for any other line. */
export function headerKeyOf(line: string): string {
  const name = /^\s*\*?([\p{L}\p{M}][\p{L}\p{M} -]{0,20}?)\*?\s*[:：]/u.exec(line)?.[1] ?? '';
  return name && (keys.get(name.normalize('NFC').toLowerCase()) ?? '');
}

/** The same in HTML whose lines were joined. */
export const foreignHeaders: RegExp = new RegExp(
  `^(?:${written['from']!.replace('from|', '')}) ?[:：].*(?:${written['subject']!.replace('subject|', '')}|subject) ?[:：]`,
  'iu',
);

const verbs = rawLines`
  schrieb|schreef|skrev|a écrit|escribió|escreveu|ha scritto|napisał|napisała|napisał\(a\)|napsal|napsala|napsal\(a\)|
  kirjoitti|пишет|писал|написал|написала
`;
const wrote = new RegExp(`(?<![\\p{L}])(?:${verbs})(?![\\p{L}(])|写道|寫道|님이 작성`, 'iu');
const clock = /\d{1,2}[:.h]\d{2}/;

/** Marks that turn the writing's direction stand around names in Hebrew and Arabic. */
const directions = /[\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/** "Am 5. Jan. 2026 um 9:30 Uhr schrieb Ann Lee <ann@…>:". A day, a time and an address tell it without a known verb. */
export function isForeignAttribution(line: string): boolean {
  const text = line.normalize('NFC').replace(directions, '').trim();
  if (text.length > 400 || !/[:：]$/.test(text) || !/\d/.test(text)) return false;
  return wrote.test(text)
    ? /\d{4}/.test(text) || clock.test(text)
    : /\d{4}/.test(text) && clock.test(text) && /<[^<>\s]+@[^<>\s]+>/.test(text);
}

/** Such a line without its verb and colon. */
export function withoutVerb(line: string): string {
  const said = line
    .normalize('NFC')
    .replace(directions, '')
    .replace(/\s*[:：]\s*$/, '');
  return said
    .replace(wrote, ', ')
    .replace(/[\s,]+$/, '')
    .trim();
}

/** "sales@… On Behalf Of Ann Lee", as Outlook names who sent a mail and whose it is. */
export const writesFor: RegExp = /^.*[\s\]>](?:on behalf of|im auftrag von|de la part de|en nombre de|per conto di|namens)\s+(?=\S)/i;

const begun =
  /^(?:anfang der weiterge|début du message|inicio del mensaje|inizio (?:del )?messaggio|início da mensagem|begin doorgest)[^:]{0,40}:$/i;

/** Names the mail below as one that was sent on, or answered: its headers must follow. */
export function opensForeignMail(line: string): boolean {
  const text = line.trim();
  return /^-{3,}\s?\p{L}(?:[^-]|-(?!-)){3,60}-{3,}$/u.test(text) || begun.test(text);
}

/** Whether a line can begin the headers of a quoted mail in another language than English. */
export function opensForeignQuote(line: string): boolean {
  return opensForeignMail(line) || (headerKeyOf(line) !== '' && !/^\s*\*?(?:from|sent|date|to|b?cc|subject|reply-to)\b/i.test(line));
}

const ofAnswers = String.raw`re|r|aw|sv|vs|res|antw(?:ort|\.)?|odp|回复|答复|回覆`;
const prefixes = `${ofAnswers}|fwd?|i|wg|vb|rv|tr|enc|doorst|pd|转发|轉寄`;
/** What stands before the subject of an answer, or of a mail that was sent on. */
export const subjectPrefixes: RegExp = new RegExp(`^(?:\\s*(?:${prefixes})(?:\\[\\d+\\])?\\s*[:：])+\\s*`, 'i');

/** Gateways mark what comes from outside, so the answer to "Pricing" comes back as "RE: [EXTERNAL] Pricing". */
const marks = new RegExp(String.raw`^\s*(?:\[ext(?:ern(?:al)?)?(?: e-?mail| sender)?\]|\*ext(?:ern(?:al)?)?\*|external:)\s*`, 'i');

/** What a conversation is about: its subject without all that mail programs put before it. */
export function plainSubject(subject: string): string {
  const rest = subject.replace(subjectPrefixes, '').replace(marks, '');
  return rest === subject ? subject.replace(/\s+/g, ' ').trim() : plainSubject(rest);
}

/** The beginning of an answer's subject, as opposed to that of a mail that was sent on. */
export const replyPrefix: RegExp = new RegExp(`^\\s*(?:${ofAnswers})(?:\\[\\d+\\])?\\s*[:：]`, 'i');

/** What people are called at work, where English and its words in other languages don't tell it. */
export const foreignRoles: string = rawLines`
  (?:abteilungs|bau|bereichs|betriebs|einkaufs|filial|geschäfts|marketing|personal|produktions|projekt|team|vertriebs|werks)?leit
  (?:er|erin|ung)|
  geschäftsführ(?:er|erin|ung)|sachbearbeiter(?:in)?|prokurist(?:in)?|inhaber(?:in)?|vorstand|(?:ein|ver)käufer(?:in)?|einkauf|
  vertrieb|\p{L}{3,}(?:manager(?:in)?|ingenieur(?:in)?|berater(?:in)?)|direct(?:eur|rice)|chef(?:fe)? (?:d[eu]s?|d.\p{L}+)|
  responsable|gérante?|acheteu(?:r|se)|chargée? (?:d[eu]s?|d.\p{L}+)|directora|gerente|jef[ea]|encargad[oa]|comprador[a]?|
  propietari[oa]|direttore|direttrice|responsabile|titolare|amministrat(?:ore|rice)|inkoper|hoofd|eigenaar|medewerker|
  \p{L}{3,}(?:sjef|chef)|innkjøper|indkøber|inköpare|daglig leder|direkt[øö]r|kierownik|dyrektor|prezes|specjalist(?:a|ka)|
  właściciel(?:ka)?|diretora?|ředitel(?:ka)?|vedoucí|jednatel|\p{L}{3,}päällikkö|toimitusjohtaja
`;

/** Thanks may end a letter, or be all of it. */
export const foreignThanks: string = rawLines`
  (?:(?:vielen|besten|herzlichen) )?dank(?: im voraus)?|danke(?: dir| ihnen)?|merci(?: (?:beaucoup|bien|d.avance|par avance))*|
  (?:muchas )?gracias|grazie(?: mille)?|(?:alvast )?bedankt|(?:muito )?obrigad[oa]
`;

/** Words that end a letter. */
export const foreignEndings: string = [
  foreignThanks,
  rawLines`
    (?:(?:mit|viele|(?:beste|liebe|herzliche|schöne|sonnige|freundliche)[mnrs]?) )*
    (?:grüße|grüßen|grüsse|grüssen|gruß|gruss)(?: aus \p{L}+| \p{L}+)?|
    mfg|[lv]g
  `,
  rawLines`
    (?:bien |très )?cordialement|cdlt|bonne (?:journée|soirée|fin de journée)|bien à vous|(?:meilleures|sincères) salutations|
    salutations distinguées
  `,
  rawLines`
    (?:un )?(?:cordial )?saludos?(?: cordiales)?|atentamente|(?:cordiali|distinti) saluti|un saluto|atenciosamente|
    (?:com os melhores )?cumprimentos
  `,
  '(?:met )?(?:vriendelijke|hartelijke) groet(?:en)?|(?:med )?(?:vänliga?|venlig|vennlig|bästa) (?:hälsning(?:ar)?|hilsen)|mvh|hilsen',
  '(?:ystävällisin )?terveisin|pozdrawiam(?: serdecznie)?|z poważaniem|s pozdravem|с уважением',
].join('|');
const ways = rawLines`
  von meine[mr](?:\/meiner)?|gesendet (?:mit|von)|envoyé (?:de(?:puis)?|à partir)|enviado (?:desde|do|de)|inviato da|
  verstuurd vanaf|skickat från|sendt fra
`;
const devices =
  'phone|ipad|android|galaxy|samsung|huawei|xiaomi|outlook|yahoo|mail|telefon|téléphone|mobil|móvil|handy|gesendet$|\\bapp\\b';
export const foreignDevices: string = rawLines`
  diese (?:nachricht|e-?mail) wurde [^\n]{0,80}(?:${devices})[^\n]*gesendet\.?|(?:${ways}) (?=[^\n]{0,60}(?:${devices}))[^\n]*|
  (?:\p{L}+ ){0,3}outlook (?:für|pour|para|per|voor|för) (?:ios|android|mac)[^\n]*
`;

const calendarWords = {
  accepted: `accepted|tentative|tentatively accepted|zugesagt|mit vorbehalt|accepté|provisoire|aceptad[oa]|provisional|accettat[oa]|geaccepteerd|
    voorlopig|aceite|accepterat|accepteret|godtatt`,
  declined: 'declined|abgelehnt|refusé|rechazad[oa]|rifiutat[oa]|geweigerd|afgewezen|recusad[oa]|avböjt|afvist|avslått',
  cancelled: 'cancell?ed|abgesagt|annulée?|cancelad[oa]|annullat[oa]|geannuleerd|inställt|aflyst|avlyst',
  changed: `new time proposed|updated invitation|neue (?:uhr)?zeit vorgeschlagen|aktualisierte einladung|nouvelle heure proposée|invitation modifiée|
    nueva hora propuesta|invitación actualizada`,
};

/**
 * The subject of a calendar's invitation. In other languages people write the same word themselves, so there the day and the
 * calendar that it is for must follow, as in "Einladung: Besuch - Mi 6. Jan. 2027 10:00 (MEZ) (ana@x.de)".
 */
export const calendarInvitation: RegExp =
  /^\s*(?:invitation\s*:|(?:einladung|invitación|invito|uitnodiging|convite|inbjudan|invitasjon)\s*:.*\b20\d\d\b.*\)\s*$)/i;

/** What calendar programs write before a meeting's name when they answer an invitation, or tell of a change. */
export function calendarPrefix(...kinds: (keyof typeof calendarWords)[]): string {
  return `(?:${kinds.map((kind) => calendarWords[kind].replace(/\s*\n\s*/g, '')).join('|')})\\s*:`;
}
