/**
 * How people ask for no more mail, in their own words. Each is a whole sentence: what goes on may be about something else,
 * and the one word "Unsubscribe" may stand in a footer.
 */

import { rawLines } from '#core/shared/raw-lines.ts';

const adjectives =
  '(?:mailing|e-?mail(?:ing)?|distribution|contact|marketing|newsletter|subscriber|sales|spam|call(?:ing)?|future|further)';
const lists = `(?:lists?|e-?mails?|mailings?|newsletters?|database|system|records|sequence)`;
/** "The list" may be that of an event's guests. */
const yours = `(?:(?:this|these|your|all|any)(?: ${adjectives})* ${lists}|(?:the )?(?:${adjectives} )+${lists}|(?:this|the) newsletter)`;
const us = '(?:me|us|my (?:e-?mail|name|address|details|data)(?: address)?)';
const mails = '(?:(?:any|these|such|your|more|further|marketing|unsolicited|spam) )*(?:e-?mails?|messages?|mails?|spam|newsletters?)';
const noMore = '(?: again| any ?more| any further| ever again)';

const deinen = '(?:ihre[mnr]?|eure[mnr]?|de[mr]|diese[mr])';
const verteiler = '(?:(?:e-?)?mail-?|newsletter-?)?(?:verteiler|verteilerliste|liste|mailingliste|datenbank|newsletter)';
const mich = '(?:mich|uns|meine (?:e-?mail-?)?adresse|meine daten)';
const werbung = '(?:(?:weiteren?|solchen?|ihrer) )*(?:e-?mails?|mails?|nachrichten|werbung|newsletter|werbemails)';

const lista = '(?:sus?|las?|estas?) (?:listas?|base de datos)(?: de (?:correos?|distribución|contactos))?';
const correos = '(?:correos?|e-?mails?|mensajes|publicidad)(?: electrónicos?)?';

const sentences = [
  rawLines`
    unsubscribe ${us}(?: from (?:this|these|${yours}))?|
    (?:i(?: want| wish| would like|.d like) to|how (?:do|can) i) (?:unsubscribe|opt[ -]?out|be removed)(?: (?:from|of) ${yours})?
  `,
  `(?:remove|take|opt|delete) ${us} (?:off|out|from)(?: of| from)? ${yours}`,
  `stop (?:e-?mailing|contacting|spamming|messaging|writing(?: to)?) ${us}${noMore}?`,
  `stop sending (?:${us} ${mails}|${mails}(?: to ${us})?)${noMore}?`,
  `(?:do not|don.?t|never) (?:e-?mail|contact|write(?: to)?|message|spam) ${us}${noMore}`,
  `(?:do not|don.?t|never) send (?:${us}|(?:any )?(?:more|further)) ${mails}(?: to ${us})?${noMore}?`,
  rawLines`
    (?:nehmen|streichen|löschen|entfernen|tragen) sie (?:bitte )?${mich}(?: bitte)? (?:aus|von) ${deinen} ${verteiler}
    (?: heraus| raus| aus)?
  `,
  `${mich} (?:aus|von) ${deinen} ${verteiler} (?:zu )?(?:nehmen|streichen|löschen|entfernen|austragen)`,
  rawLines`
    (?:senden|schicken|schreiben) sie (?:mir|uns) (?:bitte )?keine ${werbung}(?: mehr)?|
    keine (?:weiteren ${werbung}|${werbung} mehr)(?: an mich)?(?: senden| schicken)?
  `,
  rawLines`
    (?:kontaktieren|schreiben) sie (?:mich|mir|uns) (?:bitte )?nicht (?:mehr|wieder)|
    ich möchte keine ${werbung} (?:mehr )?(?:von ihnen )?(?:erhalten|bekommen)
  `,
  rawLines`
    (?:de )?
    (?:me|nous) (?:retirer|supprimer|enlever|désinscrire|désabonner|radier) (?:de|des) (?:votre|vos|cette) (?:listes?|mailings?|fichiers?|newsletter|base)
    (?: de (?:diffusion|contacts?|données))?
  `,
  '(?:de )?ne plus (?:me |nous |m.)(?:contacter|écrire|solliciter|envoyer d(?:e |.)(?:e-?)?mails?)|arrêtez de m.envoyer des e-?mails',
  rawLines`
    je ne (?:souhaite|veux|désire) (?:plus|pas) (?:
      recevoir (?:(?:de|vos|ces|d.autres|aucun) )?(?:e-?mails?|mails?|messages?|courriels?|newsletters?|publicités?|offres)(?: de votre part)?|
      être (?:contacté|sollicité|démarché)e?
    )
  `,
  rawLines`
    (?:elimín|bórr|quít|sáqu|retír|elimin|borr|quit|saqu|retir)(?:[ea]n?|ar)me de ${lista}|
    no (?:me )?(?:envíen?|manden?)(?:me)? más ${correos}|
    no (?:deseo|quiero|deseamos|queremos) (?:recibir|seguir recibiendo) (?:(?:más|sus|estos) )*${correos}(?: (?:suyos|de ustedes|de su parte))?|
    deje[ns]? de (?:enviar|mandar)(?:me|nos) (?:más )?${correos}|(?:darme|darnos|den?me) de baja(?: de ${lista})?
  `,
  '(?:cancellate|rimuovete|togliete)(?:mi|ci) dalla (?:vostra|tua|sua) (?:mailing )?lista?|non (?:scriv|contatt)[ae]te(?:mi|ci) più',
  '(?:haal|verwijder) (?:mij|me) (?:van|uit) (?:de|uw|jullie|deze) (?:mailing)?lijst|stuur (?:mij|me) geen (?:e-?)?mails? meer',
];
const courtesy = [
  'please|pls|plz|kindly|just|now|today|immediately|at once|right away|asap|thanks|thank you',
  'bitte|danke|merci|svp|veuillez|(?:por )?favor|gracias|per favore|grazie|graag|bedankt|aub',
].join('|');
const politely = new RegExp(`^[^\\p{L}]*(?:(?:${courtesy}|(?:can|could|would|will) you)[, ]+)*`, 'u');
const rest = `(?:[, ]+(?:${courtesy}))*(?: or (?:else|i|i.ll|we|we.ll)(?!\\p{L}).*)?[^\\p{L}]*`;

/**
 * Whether a text says one of these and nothing else. One pattern for all of them and for both cases would take ten times as
 * long to compile, and hold the server meanwhile.
 */
function saying(wishes: readonly string[]): (text: string) => boolean {
  const patterns = wishes.map((wish) => new RegExp(`^(?:${wish})${rest}$`, 'u'));
  return (text) => {
    const wish = text.toLowerCase().replace(politely, '');
    return patterns.some((pattern) => pattern.test(wish));
  };
}
const isSentence = saying(sentences);

/** What says it where nothing else is written, as the footer asks for it. */
const inSubject = [
  rawLines`
    unsubscribe(?: from .{3,40})?|remove me|take me off(?: the list)?|opt[ -]?(?:me )?out|
    remove from (?:(?:the|your|mailing|e-?mail) )*list
  `,
  '(?:mich )?(?:abmelden|abbestellen|austragen)|aus dem verteiler (?:nehmen|streichen|löschen)|newsletter abbestellen',
  '(?:de )?(?:me )?d[ée]s(?:inscrire|abonner|inscription|abonnement)|d[ée]s(?:inscrivez|abonnez)[- ]moi',
  '(?:darme de |dar de )?baja|cancellami|disiscrivimi|(?:mij )?(?:uitschrijven|afmelden)',
];
const isSubject = saying(inSubject);
const noContact = `(?:do not|don.?t) (?:e-?mail|contact|write(?: to)?|message|spam) ${us}`;
const isShortText = saying([noContact, 'stop|remove|no more (?:e-?)?mails?']);
const isAlone = (text: string): boolean => isSubject(text) || isShortText(text) || isSentence(text);

/** In Japanese the wish ends its sentence. "配信停止をご希望の方" stands in footers, and "ご連絡は不要です" only spares an answer. */
const inJapanese = new RegExp(
  rawLines`
    (?:配信|メルマガ|(?:メール|ご案内)(?:の?(?:配信|送信|送付))?)[のをは]?(?:停止|中止|解除|止め|やめ)(?:して|て|を|の)?
    (?:ください|下さい|お願い|いただ|頂|ほし|欲し|希望(?!され|の|する))|
    (?:メール|メルマガ|ご案内)[をは]?(?:もう)?(?:送ら|送信し|配信し|送付し)ないで|
    (?:メルマガ|営業メール|今後の(?:メール|ご?案内)|(?:メール|メルマガ)の配信)[はも](?:不要|いりません|要りません|お断り)
  `,
  'u',
);

/** What may stand before it: "Hi Elin," and "No thanks,". */
const opening = new RegExp(
  rawLines`
    ^\s*(?:(?:hi|hello|hey|dear|hallo|guten (?:tag|morgen)|bonjour|hola|ciao)(?!\p{L})[^\n,.!:]{0,40}[\n,.!:]\s*)?
    
    (?:(?:no|nope|nein|non|(?:(?:no|nein|non),? )?(?:thanks|thank you|danke|merci)|sorry|not interested|kein interesse)\s*[\n,.!;]\s*)*
  `,
  'iu',
);

const shortest = 80;
/** Who writes more than this before it writes of something else. */
const beginning = 300;

/** Whether somebody asks for no more mail; `own` is what they wrote themselves. */
export function wantsNoMail(subject: string, own: string): boolean {
  if ((subject.length < shortest && isSubject(subject)) || (own.length < shortest && isAlone(own))) return true;
  if (inJapanese.test(own.slice(0, beginning))) return true;
  // Below the one word many mail programs put a signature.
  const [line = '', ...below] = own.replace(opening, '').split('\n');
  if (line.length < shortest && (isSubject(line) || (isAlone(line) && !/[.!?]\s*$/m.test(below.join('\n'))))) return true;
  const parts = own.slice(0, beginning).split(/[.!?,;\n]+|\s(?:and|und|et|y|en)\s/);
  return parts.some((part) => isSentence(part));
}
