/** A link in a stranger's mail asks before it opens, and shows where it leads. */
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon, openDialog } from '#core/page/kit.ts';
import { domOf, namesNoSite } from '#core/shared/domain.ts';
import { unwrap } from '#mail/filing/shared/links.ts';
import { _emailSenderTrusted, _emailTrustSender } from '../conversation/trust.ts';

/** The site that a link reaches in the end: Outlook sends each through a host of its own. */
function host(address: string): string {
  const reached = unwrap(address);
  return URL.canParse(reached) ? domOf(new URL(reached).hostname) : '';
}

/** The site that a link's words name where its address leads to another; else empty. The list of public suffixes is long, so it is read when it is first needed. */
async function mismatch(words: string, address: string): Promise<string> {
  const names = (words.toLowerCase().match(/(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?![\p{L}\p{N}])/gu) ?? []).filter((name) => !namesNoSite(name));
  if (!names.length || !host(address)) return '';
  const { getDomain, parse } = await import('tldts');
  // Nobody can have a site called "St.Gallen", nor "here.Thanks".
  const named = names.find((name) => parse(name).isIcann)?.replace(/^www\./, '');
  if (!named) return '';
  // What is under a private suffix, such as a hosted page, belongs to whoever rents it.
  const siteOf = (name: string): string => getDomain(name, { allowPrivateDomains: true }) ?? name;
  const reached = siteOf(host(address));
  const asWritten = URL.canParse(`https://${named}`) ? new URL(`https://${named}`).hostname : named;
  return siteOf(asWritten) === reached ? '' : named;
}

/** A sender who can't be told is a stranger. */
const trusted = (sender: string): boolean => sender !== '' && _emailSenderTrusted(sender);
export const _zvLinkGuard: { host: typeof host; mismatch: typeof mismatch; trusted: typeof trusted } = { host, mismatch, trusted };

/** The address as it is followed, with its site in bold. The site's name may stand in it again, as in a redirect. */
function addressHtml(address: string, site: string): Html {
  if (!site) return html`${address}`;
  const { href, username, password } = new URL(address);
  const at = href.indexOf(site, href.indexOf(username || password ? '@' : '//'));
  return html`${href.slice(0, at)}<b>${site}</b>${href.slice(at + site.length)}`;
}

let asked: { address: string; sender: string } | undefined;

/** Asks whether to open a link, with the address that it really leads to. */
export async function _zvLinkAsk(address: string, words: string, sender: string): Promise<void> {
  asked = { address, sender };
  document.querySelector<HTMLDialogElement>('#zvLinkGuard')?.close();
  const site = host(address);
  const trust = { title: `Links and pictures from ${sender} open without a question from now on` };
  const dialog = openDialog({
    id: 'zvLinkGuard',
    title: 'Open this link?',
    body: html`<p class="sm muted">It leads to</p><p class="link-address">${addressHtml(unwrap(address), site)}</p><p id="zvLinkWarn" class="link-warning" role="alert" hidden></p>
      ${sender && button({ label: 'Always open links from this sender', kind: 'quiet', small: true, press: call('_zvLinkGo', true), more: trust })}`,
    actions: [
      button({ label: 'Leave it', more: { type: 'submit', autofocus: true } }),
      button({ label: 'Open', kind: 'primary', press: call('_zvLinkGo', false) }),
    ],
  });
  const named = await mismatch(words, address);
  const warning = dialog.querySelector<HTMLElement>('#zvLinkWarn');
  if (!named || !warning) return;
  warning.innerHTML = html`${icon('warning', 's')}Its words say ${named}, but it leads to ${site}.`.text;
  warning.hidden = false;
}

export function _zvLinkGo(always: boolean): void {
  const link = asked;
  document.querySelector<HTMLDialogElement>('#zvLinkGuard')?.close();
  if (!link) return;
  if (always) _emailTrustSender(link.sender);
  window.open(link.address, '_blank', 'noopener');
}

/** Holds a press on a web link back, and asks; what else is pressed goes on as it was. */
function guard(press: MouseEvent, sender: string): void {
  const link = (press.target as Element).closest?.<HTMLAnchorElement>('a[href]');
  const address = link?.getAttribute('href')?.trim() ?? '';
  if (!link || press.button > 1 || !/^https?:\/\//i.test(address) || trusted(sender)) return;
  press.preventDefault();
  press.stopPropagation();
  void on._zvLinkAsk(address, link.textContent, sender);
}

const watched = new WeakSet<Document>();

/** Guards the links of a mail's frame; `sender` is empty where the mail doesn't say. */
export function _zvLinkGuardFrame(frame: HTMLIFrameElement, sender: string): void {
  const inside = frame.contentDocument;
  if (!inside || watched.has(inside) || frame.dataset['dir'] === 'out') return;
  watched.add(inside);
  for (const kind of ['click', 'auxclick'] as const) inside.addEventListener(kind, (press) => guard(press, sender), true);
}

// What a mail says stands in the page too, as bubbles and cards; each names its sender.
for (const kind of ['click', 'auxclick'] as const) {
  document.addEventListener(
    kind,
    (press) => {
      const mail = (press.target as Element).closest?.<HTMLElement>('[data-links-of]');
      if (mail) guard(press, mail.dataset['linksOf'] ?? '');
    },
    true,
  );
}
