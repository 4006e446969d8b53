const joinLink =
  /https:\/\/(?:[\w-]+\.)*(?:teams\.(?:microsoft|live)\.com|zoom\.us|meet\.google\.com|webex\.com|gotomeeting\.com|whereby\.com)\/[^\s<>"]+/i;

/** The first link to a video meeting in these texts; empty without one. */
export function joinUrlOf(...texts: string[]): string {
  return joinLink.exec(texts.join(' '))?.[0] ?? '';
}
