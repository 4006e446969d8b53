/** What machines add to a letter: the warning of a gateway above it, and the lines of a legal department below it. */

import { rawLines } from '#core/shared/raw-lines.ts';

const label = /^\s*\[ext(?:ern(?:al)?)?(?: e-?mail| sender| message)?\]:?\s*/i;
/** People write of an external mail provider, too: only what speaks of this mail is a warning. */
const fromOutside = new RegExp(
  [
    rawLines`
      ^\W*(?:(?:caution|warning|attention|notice|alert|this is an?|achtung|vorsicht|warnung)\W+){0,2}
      extern(?:al|er?) (?:e-?mail|sender|message|absender)
      (?=\W*$|\s*[:–—-]|\s+(?:from|use|do not|please|warning|notice|alert)\b)
    `,
    rawLines`
      (?:mail|message)[^.]{0,40} originated (?:from )?(?:an? )?(?:outside|external)|
      this (?:e-?mail|message) (?:(?:came|was sent|is) from (?:an? )?(?:outside|external)|is external)
    `,
    rawLines`
      (?:mail|nachricht)[^.]{0,40} (?:von (?:außerhalb|extern)|externe[nr] (?:absender|quelle))|
      (?:
        don.t often get e-?mail from|(?:nicht (?:häufig|oft)(?: eine)?|(?:häufig|oft) keine) e-?mails? von|
        no suele recibir correo(?: electrónico)? de|niet vaak e-?mail van
      ) \S+@
    `,
    rawLines`
      (?:courriel|mail|message)[^.]{0,20} provient (?:de l.ext|d.un exp)|n.obtenez pas souvent|
      (?:correo|mensaje|messaggio|mail)[^.]{0,20} proviene (?:de fuera|de un remitente externo|dall.esterno)
    `,
  ].join('|'),
  'i',
);
const advice = new RegExp(
  [
    rawLines`
      links?\b.*attachments?|attachments?.*links?\b|click|unless you|know the content|report (?:it|this|suspicious)|
      learn why this is important
    `,
    rawLines`
      klicken|keine links|anhänge|warum dies wichtig ist|cliquez|pièces jointes|pourquoi (?:c.est|est-ce) important|haga clic|
      esto es importante|cliccare|klik|dit belangrijk is
    `,
  ].join('|'),
  'i',
);
/** A sentence may be wrapped: the next line then goes on in small letters. */
const sentences = /\s*(?:[^.!\n]|[.!](?!\s|$)|\n(?=\p{Ll}))+[.!]*\s*/gu;
const longestWarning = 1200;
/** One of the gateways marks where its warning begins and ends. */
const banner = /^\s*ZjQcmQRYFpfptBannerStart[^]*?ZjQcmQRYFpfptBannerEnd\s*/;
const rule = /^\s*[_=-]{10,}[ \t]*\n/;

/** Without the warning that a firm's gateway puts above each mail from outside. */
export function withoutWarning(text: string): string {
  const rest = text.replace(banner, '').replace(label, '');
  let end = 0;
  for (const { 0: sentence, index } of rest.slice(0, longestWarning).matchAll(sentences)) {
    const isWarning = fromOutside.test(sentence) || ((end > 0 || rest !== text) && advice.test(sentence));
    if (!isWarning) break;
    end = index + sentence.length;
  }
  const letter = end ? rest.slice(end).replace(rule, '') : rest;
  return letter.trim() ? letter : text;
}

const openings = [
  '(?:this|the (?:information|contents?)(?: contained)? (?:in|of) this) (?:e-?mail|message|communication|transmission)',
  'confidentiality|disclaimer|(?:legal|privacy) notice|if you are not the|diese (?:e-?mail|nachricht)|vertraulichkeitshinweis',
  'ce (?:message|courriel|mail|courrier)|este (?:mensaje|correo)|questo messaggio|esta mensagem|dit (?:e-?mail)?bericht|deze e-?mail',
];
/** An everyday "This mail was sent by mistake" is no notice. */
const meanings = [
  rawLines`
    not the (?:intended|named|recipient|addressee)|sole use of the|intended (?:solely|only|exclusively) for (?:the|use)|
    been (?:scanned|checked) (?:by|for)|
    if you (?:have )?received? (?:this|it) (?=[^.]{0,80}(?:error|mistake))|nicht der (?:richtige|beabsichtigte|vorgesehene)|
    irrtümlich erhalten
  `,
  rawLines`
    si vous (?:n.êtes pas|avez reçu ce|recevez ce)|si (?:usted )?no es el destinatario|
    se (?:non siete|avete ricevuto|non è|você não|não for)
  `,
  '(?:indien|als) u (?:niet|dit)',
];
const notice = new RegExp(`(?<=\\n)[ \\t*_]*(?:${openings.join('|')})(?=[^]{0,700}?(?:${meanings.join('|')}))`, 'i');
const footer = new RegExp(
  rawLines`
    (?<=\n)[ \t*_]*(?:please )?(?:consider|think (?:of|about)) the environment|
    (?<=\n)[ \t*_]*(?:bitte )?(?:denken sie an die umwelt|prüfen sie, ob diese (?:e-?)?mail)|
    (?<=\n)[ \t]*(?:virus-free|virenfrei|sans virus|libre de virus)\.\s*www\.av(?:ast|g)\.com
  `,
  'i',
);

/** Without what a firm says of confidence below each of its mails. */
export function withoutNotice(text: string): string {
  const found = [notice, footer].map((one) => text.search(one)).filter((at) => at > 0);
  const kept = found.length ? text.slice(0, Math.min(...found)) : text;
  return kept.trim() ? kept : text;
}

const unsubscribe = /(?:reply with .unsubscribe. and we.ll take you off this list|\. unsubscribe(?: ?[<([]https?:\S+)?)\s*\.?$/i;

/** Without the last paragraph of a quoted mail where it says how to be taken off a list. An answer may say no more than that. */
export function withoutUnsubscribe(quoted: string): string {
  const text = quoted.trimEnd();
  const above = Math.max(0, text.lastIndexOf('\n\n'));
  return unsubscribe.test(text.slice(above).slice(-1000).replace(/\s+/g, ' ')) ? text.slice(0, above) : quoted;
}
