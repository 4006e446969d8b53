import { rawLines } from '#core/shared/raw-lines.ts';

/** Outlook sends every link of a mail through its own host, with the real one in `url`; Google Calendar those of an invitation, in `q`. */
const wrappers = [
  /^https?:\/\/[^/?#]*\.safelinks\.protection\.outlook\.com\/[^?#]*\?(?:[^#]*&)?url=([^&#]*)/i,
  /^https?:\/\/(?:www\.)?google\.com\/url\?(?:[^#]*&)?q=([^&#]*)/i,
];
const keptWhole = 600;

export const isWebLink = (text: string): boolean => /^https?:\/\//i.test(text);
/** As one stands in a text. */
export const everyWebLink: RegExp = /https?:\/\/[^\s<>()[\]"']+/gi;

/** Where a wrapped link really goes. */
export function unwrap(url: string): string {
  let link = url;
  for (let depth = 0; depth < 3; depth += 1) {
    const inner = defended(link) || decoded(wrappers.map((wrapper) => wrapper.exec(link)?.[1]).find(Boolean) ?? '');
    if (!isWebLink(inner)) break;
    link = inner;
  }
  return link;
}

/** A gateway puts the link as it is between its own marks. A star stands for a letter that only the gateway knows. */
function defended(link: string): string {
  const [, scheme, rest] = /^https:\/\/urldefense\.com\/v3\/__(https?:)\/{1,2}([^*]+?)__;/i.exec(link) ?? [];
  return scheme && rest ? `${scheme}//${rest}` : '';
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

/** A link as plain mails have it, behind its words, if any: "our offer<https://…>", "ann@…<mailto:ann@…>". */
const marked = /(?<![^\s<>([])([^\s<>([]*)<((?:https?:\/\/|mailto:|tel:)[^\s<>]+)>(?=([^\s.,;:!?)\]'"]?))/gi;
const nameOf = (link: string): string => link.toLowerCase().replace(/^(?:https?:\/\/|mailto:)?(?:www\.)?|\/?(?:\?.*)?$/gs, '');

/** Where a picture stood, Outlook writes what it takes it for: "[A close up of a logo Description automatically generated]". */
const describedPicture = new RegExp(
  rawLines`
    \[[^[\]]{0,400}(?:
      automatically generated|ai-generated content may be incorrect|automatisch generierte beschreibung|
      ki-generierte inhalte können fehlerhaft sein|générée automatiquement|generada automáticamente|generata automaticamente
    )[^[\]]{0,40}\]
  `,
  'gi',
);

/** Leaves a link its address, unwrapped and written once, in place of the marks that a conversion from HTML puts there. */
export function bareLinks(text: string): string {
  return text
    .replace(marked, (_, words: string, target: string, after: string) => {
      if (/^tel:/i.test(target)) return words;
      const link = unwrap(target).replace(/^mailto:([^?]*).*/i, '$1');
      const isItself = nameOf(words) === nameOf(link);
      return `${words && !isItself ? `${words} ` : ''}${link}${after && ' '}`;
    })
    .replace(/\[cid(?::[^[\]]*|[^[\]@]*@[^[\]]*)\]/gi, '')
    .replace(describedPicture, '')
    .replace(everyWebLink, unwrap);
}

/** The text of an imported mail as it is stored: its links bare, only the very longest cut to their host. */
export function shortenUrls(text: string): string {
  return bareLinks(text).replace(everyWebLink, (link) =>
    link.length <= keptWhole ? link : `${/^https?:\/\/[^/?#]+/i.exec(link)?.[0] ?? link.slice(0, 50)}/…`,
  );
}
