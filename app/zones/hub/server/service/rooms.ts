import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import '../../shared/config.ts';
import { canonIn } from '../../shared/media.ts';
import type { LocalRecord, OwnerAnswer, OwnerCall, OwnerOp } from '../../shared/operations.ts';
import type { ZonePayload } from '../../shared/payload.ts';
import type { Zone } from '../../shared/zone.ts';
import type { Rooms } from '../door.ts';
import { askFunction } from './call.ts';
import { _zmCanon, _zmOffload, sha256 } from './media.ts';

const noAddress = 'No transport function URL configured (Settings → Integrations → Cross-instance Sync → Transport URL).';
const consoleRetryMs = 10 * 60_000;

export function localOf({ id, entityType = '', entityId = '' }: Pick<Zone, 'id' | 'entityType' | 'entityId'>): LocalRecord {
  return { id, entityType, entityId };
}

/** A look that fails is no reason not to publish. */
export function stampLook(app: App, payload: ZonePayload, config: Config, chosen?: string): void {
  try {
    for (const hooks of app.gather('zones')) hooks.stampLook?.(payload, config, chosen);
  } catch (error) {
    app.log(`[zones] look not stamped: ${reasonOf(error)}`);
  }
}

export function makeRooms(app: App): Rooms {
  let consoleAskedAt = -Infinity;

  /** What rides with every publish, whoever publishes. */
  async function prepared(config: Config, body: OwnerCall<'roomPublish'>): Promise<OwnerCall<'roomPublish'>> {
    const [zone] = body.room && !body.local ? await app.store.find('prospect_room', { roomToken: body.room }) : [];
    canonIn(body.payload);
    await _zmOffload(app, config, body.payload).catch((error: unknown) => app.log(`[zone-media] offload skipped: ${reasonOf(error)}`));
    stampLook(app, body.payload, config);
    return zone ? { ...body, local: localOf(zone) } : body;
  }

  async function _roomFnCall<Op extends OwnerOp>(config: Config, body: OwnerCall<Op>): Promise<OwnerAnswer<Op>> {
    const url = _transportProxyUrl(config);
    if (!url) throw new Refusal(noAddress);
    const sent = body.op === 'roomPublish' ? await prepared(config, body as OwnerCall<'roomPublish'>) : body;
    const { status, worked, answer } = await askFunction(app, config, url, sent);
    if (!worked) throw new Refusal(answer.error || `room function HTTP ${status}`);
    return answer as OwnerAnswer<Op>;
  }

  return {
    _roomFnCall,
    _zmCanon,
    askFunction: (config, url, body) => askFunction(app, config, url, body),
    async pageAsRead({ roomToken: room, previewKey: pk, content = {} }) {
      const config = app.loadConfig();
      const asked = await askFunction(app, config, _transportProxyUrl(config), { op: 'roomGet', room, pk }).catch(() => undefined);
      // The service names no reader to its owner.
      return asked?.answer.payload ? { ...asked.answer.payload, viewers: content.viewers } : content;
    },
    async deliverDocument(bytes, mime) {
      const config = app.loadConfig();
      const h = sha256(bytes);
      const held = await _roomFnCall(config, { op: 'docHave', items: [{ h, mime }] }).catch(() => undefined);
      if (held?.have.includes(h)) return h;
      const { have } = await _roomFnCall(config, { op: 'docPut', items: [{ h, mime, b64: Buffer.from(bytes).toString('base64') }] });
      if (!have.includes(h)) throw new Refusal('The zones service did not keep the document.');
      return h;
    },
    async _agentConsoleEnsure() {
      const config = app.loadConfig();
      if (config.agentConsoleUrl?.startsWith('https://')) return config.agentConsoleUrl;
      if (Math.abs(app.now() - consoleAskedAt) < consoleRetryMs) return '';
      consoleAskedAt = app.now();
      try {
        const { url } = await _roomFnCall(config, { op: 'agentLink' });
        if (!url) return '';
        await app.saveConfig({ agentConsoleUrl: url, agentConsoleAt: new Date(app.now()).toISOString() });
        app.log('[zones] agent console ready');
        return url;
      } catch {
        return '';
      }
    },
  };
}
