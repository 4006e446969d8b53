const joinLink =
  /https:\/\/(?:[\w-]+\.)*(?:teams\.(?:microsoft|live)\.com|zoom\.us|meet\.google\.com|webex\.com|gotomeeting\.com|whereby\.com)\/[^\s<>"]+/gi;
/** The same services let people register, give out calendar files and keep recordings. */
const isOther = /\/(?:[\w/-]*register|rec|recording\w*|download|support|pricing|legal)\b|\/ics\b|meetingoptions|dialin/i;

/** The first link to a video meeting in these texts; empty without one. */
export function joinUrlOf(...texts: string[]): string {
  return (
    texts
      .join(' ')
      .match(joinLink)
      ?.find((link) => !isOther.test(link)) ?? ''
  );
}
