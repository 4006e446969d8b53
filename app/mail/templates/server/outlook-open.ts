const outlook = 'application "Microsoft Outlook"';
/** Versions of Outlook name this folder differently, and a script that holds a name unknown to one does not compile there. */
const sentFolders = ['sent items folder', 'sent items', 'mail folder "Sent Items"'].map(
  (name) => `run script ${JSON.stringify(`tell ${outlook} to return ${name}`)}`,
);

/** Opens the first message of a folder whose subject holds this one. Prints `ok`, `not found` or `not found: folder`. */
export function _outlookOpenScript(folder: string, subject: string): string {
  // Without quotes, backslashes and line breaks it can't end the string that it stands in.
  const wanted = subject
    .replace(/["\\]/g, '')
    .replace(/[\r\n]+/g, ' ')
    .trim()
    .slice(0, 120);
  const tries = folder === 'SENT' ? sentFolders.map((ask) => `set theFolder to ${ask}`) : [`tell ${outlook} to set theFolder to inbox`];
  return [
    'set theFolder to missing value',
    ...tries.flatMap((one) => ['if theFolder is missing value then', 'try', one, 'end try', 'end if']),
    'if theFolder is missing value then return "not found: folder"',
    `tell ${outlook}`,
    `set found to (messages of theFolder whose subject contains "${wanted}")`,
    'if (count of found) is 0 then return "not found"',
    'open item 1 of found',
    'activate',
    'end tell',
    'return "ok"',
  ].join('\n');
}
