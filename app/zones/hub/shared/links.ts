const frontDoor = /^(\/(home|index(\.(html?|php))?|en|us|en[-_]us|default(\.aspx)?))?$/i;
const videoHost = /(^|\.)(youtube\.com|youtu\.be|vimeo\.com|loom\.com|wistia\.(com|net)|vidyard\.com)$/i;

/** Whether an address is a site's front door and no page within it. */
export function _isHomepage(url: string): boolean {
  const [, path = ''] = /^https?:\/\/[^/?#]*([^?#]*)/i.exec(url) ?? [];
  return frontDoor.test(path.replace(/(?<!\/)\/+$/, ''));
}

export function isVideoLink(url: string): boolean {
  const { hostname = '', pathname = '' } = URL.parse(url) ?? {};
  return videoHost.test(hostname) || /\.(mp4|webm|mov|m4v)$/i.test(pathname);
}
