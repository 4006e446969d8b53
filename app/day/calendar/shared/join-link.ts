/** The link of a video meeting, wherever a text has it. */
export const joinLink: RegExp =
  /https:\/\/(?:[\w-]+\.)*(?:teams\.(?:microsoft|live)\.com|zoom\.us|meet\.google\.com|webex\.com|gotomeeting\.com|whereby\.com)\/[^\s<>"]+/i;
