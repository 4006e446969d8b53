/** Logos in the form that survives a mail program: as data addresses, and never as SVG. */
import { ask } from '#core/page/ask.ts';
import { orgLogoBytes } from '#mail/mailbox/shared/signature.ts';
import { request } from '#core/shared/route.ts';
import { tableName } from '#core/shared/records.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { needsPng, logoOf } from '#mail/mailbox/shared/signature.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _zvBareAddr, domainOf } from '../../shared/turns/names.ts';
import { accountOfDomain, isOwnDomain } from '../conversation/identity.ts';
import { _inboxPeopleFromMsgs } from '../conversation/people.ts';
import { inbox } from '../state.ts';

/** By the id of a company or a partner; the empty text for one that was asked for and has no usable logo. */
export const _zvCoLogos: Record<string, string> = {};
/** `from` is `site` for a website's icon; a size of 0 could not be measured. */
export const _zvCoLogoMeta: Record<string, { from: string; mime: string; w: number; h: number }> = {};

const mostAtOnce = 8;
const longestLogo = 200_000;
const measuringMs = 1500;

async function fetchLogo(id: string): Promise<void> {
  _zvCoLogos[id] = '';
  const company = await ask(oneRecord, { type: tableName('company'), id });
  const answer = company.ok ? company : await ask(oneRecord, { type: tableName('partner'), id });
  const logo = answer.ok ? String(answer.record['companyLogo'] ?? '').trim() : '';
  const mime = /^data:(image\/[\w.+-]+)/i.exec(logo)?.[1];
  if (!answer.ok || !mime || logo.length >= longestLogo) return;
  const shown = needsPng(logo) ? await _zvLogoAsPng(logo) : logo;
  if (!shown) return;
  _zvCoLogos[id] = shown;
  const image = Object.assign(new Image(), { src: logo });
  await Promise.race([image.decode().catch(() => {}), new Promise((done) => setTimeout(done, measuringMs))]);
  _zvCoLogoMeta[id] = { from: String(answer.record['companyLogoFrom'] ?? ''), mime, w: image.naturalWidth, h: image.naturalHeight };
}

/** Fetches and measures at most eight of the logos that are not cached. */
export async function _zvCoLogoFetch(cids: readonly string[]): Promise<void> {
  const missing = [...new Set(cids)].filter((id) => id && !Object.hasOwn(_zvCoLogos, id));
  await Promise.all(missing.slice(0, mostAtOnce).map(fetchLogo));
}

/** Whether a domain's logo is an icon, which needs its company's name beside it, and no wide wordmark. */
export function _zvCoLogoIconLike(domain: string): boolean {
  const id = accountOfDomain(domain);
  if (!_zvCoLogos[id]) return false;
  const { from = '', mime = '', w = 0, h = 0 } = _zvCoLogoMeta[id] ?? {};
  const isTiny = h <= 48 && w <= 96;
  return from === 'site' || /x-icon|vnd\.microsoft\.icon|\/ico$/i.test(mime) || !w || !h || isTiny || w / h < 2.2;
}

/** The logo that a mail shows: the hosted one, else the uploaded one. */
export function _zvLogoSrc(): string {
  return logoOf(inbox._zvCfgCache ?? {});
}

export function _zvOrgLogoIsSvg(): boolean {
  return needsPng(_zvLogoSrc());
}

function _zvOrgLogoPng(): string {
  const stored = inbox._zvCfgCache?.orgLogoPng;
  return stored?.startsWith('data:image/png') ? stored : '';
}

export function _zvOrgLogoForMail(): string {
  return _zvOrgLogoIsSvg() ? _zvOrgLogoPng() : _zvLogoSrc();
}

const pngHeight = 72;
const longestPng = 400_000;
let _zvOrgLogoRasterBusy = false;

/** A logo as a PNG, which mail programs show; empty where it can't be drawn, or is too large. */
export async function _zvLogoAsPng(source: string): Promise<string> {
  const png = await drawPng(source).catch(() => '');
  return png.startsWith('data:image/png') && png.length <= longestPng ? png : '';
}

async function drawPng(source: string): Promise<string> {
  // A hosted logo comes through the server: a canvas doesn't give back what another site sent.
  const image = Object.assign(new Image(), { src: source.startsWith('data:') ? source : request(orgLogoBytes, {}).path });
  await image.decode();
  const width = Math.max(1, Math.round((pngHeight * (image.naturalWidth || 277)) / (image.naturalHeight || 150)));
  const canvas = Object.assign(document.createElement('canvas'), { width, height: pngHeight });
  canvas.getContext('2d')?.drawImage(image, 0, 0, width, pngHeight);
  return canvas.toDataURL('image/png');
}

/** The PNG copy of an SVG organization logo, made once and kept in the configuration; empty while there is none. */
export async function _zvOrgLogoRaster(): Promise<string> {
  if (_zvOrgLogoPng() || !_zvOrgLogoIsSvg() || _zvOrgLogoRasterBusy) return _zvOrgLogoPng();
  _zvOrgLogoRasterBusy = true;
  const orgLogoPng = await _zvLogoAsPng(_zvLogoSrc());
  _zvOrgLogoRasterBusy = false;
  if (!orgLogoPng) return '';
  Object.assign(inbox._zvCfgCache ?? {}, { orgLogoPng });
  void ask(writeConfig, { orgLogoPng });
  return orgLogoPng;
}

export function _zvCoLogoForDomain(domain: string): string {
  return _zvCoLogos[accountOfDomain(domain)] || (isOwnDomain(domain) ? _zvOrgLogoForMail() : '');
}

/** Caches the logos that the People footer of a reply to these messages will want. */
export async function _zvCoLogoPrefetch(msgs: readonly Partial<InboxMessage>[]): Promise<void> {
  const addresses = [...Object.keys(_inboxPeopleFromMsgs(msgs)), ...msgs.map(({ addr }) => _zvBareAddr(addr))];
  await Promise.all([_zvCoLogoFetch(addresses.map(domainOf).map(accountOfDomain)), _zvOrgLogoRaster()]);
}
