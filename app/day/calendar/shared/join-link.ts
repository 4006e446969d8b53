import { everyWebLink, unwrap } from '#mail/filing/shared/links.ts';

const hosts = String.raw`(?:teams\.(?:microsoft|live)\.com|zoom\.us|meet\.google\.com|webex\.com|gotomeeting\.com|whereby\.com)`;
const joinLink = new RegExp(String.raw`https:\/\/(?:[\w-]+\.)*${hosts}\/[^\s<>"()]*[^\s<>"().,;:!?]`, 'gi');
const anyHost = new RegExp(hosts, 'i');
/** The same services let people register, give out calendar files and keep recordings. */
const isOther = /\/(?:[\w/-]*register|rec|recording\w*|download|support|pricing|legal)\b|\/ics\b|meetingoptions|dialin/i;

/** The first link to a video meeting in these texts; empty without one. */
export function joinUrlOf(...texts: string[]): string {
  return (
    texts
      .join(' ')
      .replace(everyWebLink, unwrap)
      .match(joinLink)
      ?.find((link) => !isOther.test(link)) ?? ''
  );
}

/** Whether a mail's HTML may hold such a link, in whatever wrapping. */
export const mayHoldJoinLink = (html: string): boolean => anyHost.test(html);
