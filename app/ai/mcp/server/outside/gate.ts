/** What an outside assistant may do: its key, its switches, and the app's own tools as far as it gets them. */
import { randomBytes } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { withCallerMark } from '#core/server/caller-mark.ts';
import { answer, service, type Answered, type Guest, type Hook, type Service } from '#core/server/feature.ts';
import { write } from '#core/server/http/write.ts';
import { refuse, type Asked } from '#core/server/reply.ts';
import { aiAudit } from '#ai/models/server/door.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import { allowList, groupKeys, groupOf, GROUPS, isOn, outsideMark, setAllowed, state, switchedOff } from '../../shared/allow.ts';
import { callAppTool, dryRunAutomation, NOT_OFFERED, testAutomation, toolDone, usableTools } from '../../shared/app-tools.ts';
import { isFromOutside, keptFromOutside } from '../door.ts';
import { keyFileIn } from '../connector/io.ts';
import { connectorRoutes, outsideTools } from '../connector/tool-sets.ts';

export const connectorKey: Service<string> = service('the key of the connector');
export const newKey = (): string => randomBytes(32).toString('hex');

/** The assistant starts the connector, so the key can't be handed to it: it lies in a file that only the user can read. */
export function leaveKey(app: App): void {
  const path = keyFileIn(app.dataDir);
  rmSync(path, { force: true });
  writeFileSync(path, app.use(connectorKey), { mode: 0o600, flag: 'wx' });
}

export const connector: Guest = { mark: outsideMark, key: (app) => app.use(connectorKey), routes: connectorRoutes };

/** Holds also for what a tool asks further on, since the mark travels with it. */
export const switches: Hook = {
  handle({ req, res, url }, app) {
    if (!isFromOutside() || req.method !== 'POST') return false;
    const key = groupKeys.find((one) => GROUPS[one].paths.includes(url.pathname));
    if (!key || isOn(app.loadConfig(), key)) return false;
    void write(res, refuse(403, switchedOff(key)));
    return true;
  },
};

async function refuseKept({ res, url }: Asked, app: App): Promise<boolean> {
  const isKept = await keptFromOutside(app);
  const named = [...url.pathname.split('/'), ...url.searchParams.values()];
  if (!named.some((id) => isKept(app.store.get('activity', id) ?? { id }))) return false;
  await write(res, refuse(404, 'Not found. Find it with search_records first.'));
  return true;
}

/** What is not on file for an outside assistant is not read out by its id either. */
export const workAlone: Hook = { handle: (asked, app) => isFromOutside() && refuseKept(asked, app) };

export const answerGate: Answered[] = [
  answer(allowList, {}, (_, app, { fromLan }) => (fromLan ? refuse(403, 'not found') : { ok: true, groups: state(app.loadConfig()) })),
  answer(setAllowed, { key: z.string().catch(''), on: z.unknown().optional() }, async (sent, app, { fromLan }) => {
    if (fromLan) return refuse(403, 'not found');
    if (isFromOutside()) return refuse(403, 'an MCP client cannot change what it is allowed to do; switch it in zovira');
    const key = groupKeys.find((one) => one === sent.key);
    if (!key) return refuse(400, 'unknown group');
    const on = sent.on === true;
    const config = await app.saveConfig(({ mcpAllow }) => ({ mcpAllow: { ...mcpAllow, [key]: on } }));
    app.log(`[mcp] Claude Desktop may ${on ? 'now' : 'no longer'}: ${GROUPS[key].label.toLowerCase()}`);
    return { ok: true, groups: state(config) };
  }),
  answer(usableTools, {}, (_, app) => ({
    ok: true,
    names: outsideTools.filter(({ presses }) => app.answers(presses[0])).map(({ name }) => name),
  })),
  answer(callAppTool, { name: z.string(), input: z.record(z.string(), z.unknown()).optional() }, async ({ name, input }, app) => {
    const tools = app.use(aiTools);
    if (NOT_OFFERED.has(name) || !tools.list().some((tool) => tool.name === name))
      return refuse(404, `zovira offers no tool named ${name}`);
    const key = groupOf(name);
    if (key && !isOn(app.loadConfig(), key)) return refuse(403, switchedOff(key));
    const { result, failed } = await withCallerMark(outsideMark, () => tools.executeAiTool(name, input));
    return { ok: true, result, failed };
  }),
  answer(toolDone, { name: z.string(), said: z.string() }, ({ name, said }, app) => {
    app.use(aiAudit).logAiAction({ chatType: outsideMark, actionType: name, userQuery: said });
    return { ok: true };
  }),
  answer(dryRunAutomation, { id: z.string() }, ({ id }, app) => withCallerMark('', () => app.api(testAutomation, { op: 'test', id }))),
];
