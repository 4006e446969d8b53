const frontDoor = /^(\/(home|index(\.(html?|php))?|en|us|en[-_]us|default(\.aspx)?))?$/i;

/** Whether an address is a site's front door and no page within it. */
export function _isHomepage(url: string): boolean {
  const [, path = ''] = /^https?:\/\/[^/?#]*([^?#]*)/i.exec(url) ?? [];
  return frontDoor.test(path.replace(/(?<!\/)\/+$/, ''));
}
