import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, say, sayBriefly, setValue, typed } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, row } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import {
  keyRequests,
  platformConfig,
  resolveKeyRequest,
  savePlatformConfig,
  type KeyRequest,
  type PlatformConfig,
} from '../../shared/owner-routes.ts';
import { ownerAsk } from './owner-ask.ts';

const fields: Record<keyof PlatformConfig, [id: string, label: string]> = {
  aiProxyUrl: ['pcAiProxy', 'AI proxy'],
  systemEmailUrl: ['pcSysEmail', 'System email relay'],
  transportProxyUrl: ['pcTransport', 'Transport function'],
  transportProxyUrlAlt: ['pcTransportAlt', 'Its second host'],
  ownerReportId: ['pcOwnerReport', 'Install that reports go to'],
};

export function platformCard(): Html {
  return html`<div class="own-fields" data-enter>
    <p class="hint">Every install takes these over with its next heartbeat. An empty field changes nothing.</p>
    ${Object.values(fields).map(([id, label]) => field({ label, over: true, full: true, more: { id } }))}
    <div class="row own-acts">${button({ label: 'Save', small: true, press: call('_savePlatformConfig') })}${button({ label: 'Change the owner secret', small: true, press: call('_ownerChangeSecret') })}<span id="pcStatus" class="says" role="status"></span></div>
  </div>`;
}

/** What the fields said when they were last read or saved: another window may have changed one since. */
let shown: Partial<PlatformConfig> = {};

export async function _savePlatformConfig(): Promise<void> {
  const entries = Object.entries(fields).map(([key, [id]]) => [key, typed(id)]);
  const form = Object.fromEntries(entries) as PlatformConfig;
  const unchanged: PlatformConfig = {
    aiProxyUrl: '',
    systemEmailUrl: '',
    transportProxyUrl: '',
    transportProxyUrlAlt: '',
    ownerReportId: '',
  };
  const sent = { ...unchanged, ...changedSince(shown, form) };
  const { ownerReportId: target } = sent;
  if (target && !/^inst_[0-9a-f]{16}$/.test(target)) {
    const given = `${target.length} characters given, 21 needed`;
    const words = `The owner report target must be a whole install ID: inst_ and 16 letters and numbers (${given}). Copy it from Settings → My Info.`;
    return say('pcStatus', words, 'late');
  }
  const answer = await ownerAsk(savePlatformConfig, sent);
  if (answer.ok) {
    shown = form;
    sayBriefly('pcStatus', '✓ Saved', 2500);
  } else say('pcStatus', answer.error || 'Save failed', 'late');
}

async function showPlatform(secret: string): Promise<void> {
  const answer = await ownerAsk(platformConfig, {}, secret);
  if (!answer.ok) return;
  for (const [key, [id]] of Object.entries(fields) as [keyof PlatformConfig, [string, string]][]) {
    if (typed(id)) continue;
    setValue(id, answer[key]);
    shown[key] = typed(id);
  }
}

const kinds: Record<KeyRequest['kind'], string> = { openai: 'OpenAI key', lighthouse: 'PageSpeed (Lighthouse) key' };

export async function _renderKeyRequests(secret: string): Promise<void> {
  void showPlatform(secret);
  const answer = await ownerAsk(keyRequests, {}, secret);
  if (!answer.ok) return drawInto('ownerKeyRequests', html`<p class="late">${answer.error}</p>`);
  // "Done" settles all that an install asks for, so that stands in one row.
  const line = ([installId, asked]: [string, KeyRequest[]]): Html => {
    const { email, name, at } = asked[0]!;
    return row({
      title: `${name || email}: ${asked.map(({ kind }) => kinds[kind]).join(' and ')}`,
      detail: installId,
      detailFigure: nearDay(at),
      actions: button({ label: 'Done', small: true, press: call('_resolveKeyRequest', installId) }),
    });
  };
  const rows = [...Map.groupBy(answer.requests, ({ installId }) => installId)].map(line);
  drawInto('ownerKeyRequests', rows.length ? html`${rows}` : empty({ text: 'Nobody waits for a key.' }));
}

export async function _resolveKeyRequest(installId: string): Promise<void> {
  await ownerAsk(resolveKeyRequest, { installId });
  await _renderKeyRequests('');
}
