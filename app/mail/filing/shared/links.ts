/** Outlook sends every link of a mail through this host, with the real one in `url`. */
const safeLinks = /^https?:\/\/[^/?#]*\.safelinks\.protection\.outlook\.com\/[^?#]*\?(?:[^#]*&)?url=([^&#]*)/i;
const keptWhole = 600;

export const isWebLink = (text: string): boolean => /^https?:\/\//i.test(text);
/** As one stands in a text. */
export const everyWebLink: RegExp = /https?:\/\/[^\s<>()[\]"']+/gi;

/** Where a wrapped link really goes. */
export function unwrap(url: string): string {
  let link = url;
  for (let wrappers = 0; wrappers < 3; wrappers += 1) {
    const inner = decoded(safeLinks.exec(link)?.[1] ?? '');
    if (!isWebLink(inner)) break;
    link = inner;
  }
  return link;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

/** The text of an imported mail as it is stored: its links bare and unwrapped, only the very longest cut to their host. */
export function shortenUrls(text: string): string {
  return text
    .replace(/(\S?)<(https?:\/\/[^\s<>]+)>(?=([^\s.,;:!?)\]'"]?))/gi, (_, before: string, link: string, after: string) => {
      return `${before}${before && ' '}${link}${after && ' '}`;
    })
    .replace(/\[cid(?::[^[\]]*|[^[\]@]*@[^[\]]*)\]/gi, '')
    .replace(everyWebLink, (written) => {
      const link = unwrap(written);
      return link.length <= keptWhole ? link : `${/^https?:\/\/[^/?#]+/i.exec(link)?.[0] ?? link.slice(0, 50)}/…`;
    });
}
