import { dataAddress } from '#core/page/data-address.ts';
import { say, setValue, show } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { needsPng } from '#mail/mailbox/shared/signature.ts';
import { _sigRefreshPreview } from './editor.ts';

const status = 'orgLogoStatus';
/** About 300 KB of file. */
const longestAddress = 420_000;

export function _orgLogoRender(): void {
  const { _cachedOrgLogo: uploaded = '', _cachedOrgLogoUrl: hosted = '' } = on;
  if (document.activeElement?.id !== 'orgLogoUrl') setValue('orgLogoUrl', hosted);
  if (hosted || uploaded) document.getElementById('orgLogoImg')?.setAttribute('src', hosted || uploaded);
  show('orgLogoPreview', Boolean(hosted || uploaded));
  show('orgLogoRemoveBtn', Boolean(uploaded));
  _sigRefreshPreview();
}

async function fitted(address: string, maxHeight: number, maxWidth: number): Promise<string> {
  const picture = Object.assign(new Image(), { src: address });
  await picture.decode();
  const scale = Math.min(maxHeight / picture.naturalHeight, maxWidth / picture.naturalWidth);
  const side = (length: number): number => Math.max(1, Math.round(length * scale));
  const canvas = Object.assign(document.createElement('canvas'), {
    width: side(picture.naturalWidth),
    height: side(picture.naturalHeight),
  });
  const context = scale < 1 && canvas.getContext('2d');
  if (!context) return address;
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}

/** Hands over the picture fitted into the bounds; a drawing, and what can't be read, as it came. */
export async function _zvDownscaleDataUrl(
  address: string,
  maxHeight: number,
  maxWidth: number,
  take: (address: string) => unknown,
): Promise<void> {
  await take(/^data:image\/svg/i.test(address) ? address : await fitted(address, maxHeight, maxWidth).catch(() => address));
}

/** The copy that mails show of an uploaded SVG or WebP. That of a hosted logo is drawn once a mail needs it. */
async function copyFor(uploaded: string, hosted: string): Promise<string> {
  return !hosted && needsPng(uploaded) ? on._zvLogoAsPng(uploaded) : '';
}

export async function _orgLogoSave(orgLogo: string, original: string): Promise<void> {
  const kb = (address: string): number => Math.round(address.length / 1024);
  const saved = orgLogo.length < original.length ? `✓ Saved — resized ${kb(original)}KB → ${kb(orgLogo)}KB` : '✓ Saved';
  const orgLogoPng = await copyFor(orgLogo, on._cachedOrgLogoUrl ?? '');
  if (await on._cfgSave({ orgLogo, orgLogoPng }, status, { saved, ms: 2600 })) on._cachedOrgLogo = orgLogo;
  _orgLogoRender();
}

export async function _orgLogoUpload(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  if (!file) return;
  const original = await dataAddress(file);
  input.value = '';
  if (original.length > longestAddress) return say(status, 'Too large — keep it under ~300KB.', 'late');
  say(status, 'Resizing…');
  // Twice the size at which it shows, for dense screens.
  await _zvDownscaleDataUrl(original, 120, 480, (small) => _orgLogoSave(small, original));
}

export async function _orgLogoUrlSave(input: HTMLInputElement): Promise<void> {
  const orgLogoUrl = input.value.trim();
  if (orgLogoUrl && !/^https:\/\/\S+$/i.test(orgLogoUrl)) return say('orgLogoUrlStatus', 'Must be a full https:// URL', 'late');
  const saved = orgLogoUrl ? '✓ Linked — no attachment; readers may need to allow images' : '✓ Cleared — using the uploaded logo';
  const orgLogoPng = await copyFor(on._cachedOrgLogo ?? '', orgLogoUrl);
  if (!(await on._cfgSave({ orgLogoUrl, orgLogoPng }, 'orgLogoUrlStatus', { saved, ms: 3000 }))) return;
  on._cachedOrgLogoUrl = orgLogoUrl;
  _orgLogoRender();
}

export async function _orgLogoRemove(): Promise<void> {
  if (await on._cfgSave({ orgLogo: '', orgLogoPng: '' }, status, { saved: 'Removed', failed: 'Remove failed', ms: 1600 }))
    on._cachedOrgLogo = '';
  _orgLogoRender();
}

export function _orgLogoPick(): void {
  document.getElementById('orgLogoFile')?.click();
}
