import { randomBytes } from 'node:crypto';
import { appendFileSync, closeSync, createReadStream, existsSync, openSync, readSync, renameSync, statSync } from 'node:fs';
import { appendFile, open, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { aiAuditLog, type AiAuditLine, type AuditPart, type ModelCall } from '../shared/audit-log.ts';
import { runsHere } from '../shared/routing.ts';
import { chosenProvider, isManaged, isOllama, isVendor, vendors } from '../shared/vendors.ts';
import { aiAudit, type AiAudit, type CallReport } from './door.ts';
import { jsonIn } from './endpoints.ts';

/** Some forty thousand calls; as many stay in the file before it. */
const fileLimit = 32 * 1024 * 1024;
const pieceSize = 64 * 1024;

export type Caller = Pick<ModelCall, 'feature' | 'featureAt'>;

/** The first place in an error's stack that lies outside the AI layer itself. */
export function callerOf({ stack = '' }: Error): Caller {
  const frames = [...stack.matchAll(/at (?:async )?(?:(\S+) (?:\[.*\] )?\()?(\S+?):(\d+):\d+\)?$/gm)];
  const [, name = '', file = '', line] = frames.find(([, name = '']) => !/(_aiGen|_aiEgressLog|\.answer)$/.test(name)) ?? [];
  const inApp = file.split(/[\\/]app[\\/]/).at(-1) ?? '';
  return { feature: /^\w+\/[\w-]+(?=\/server\/)/.exec(inApp)?.[0] ?? name, featureAt: line ? `${inApp}:${line}` : '' };
}

function _aiEgressHost(config: Config, provider: string, managed: boolean = isManaged(config)): string {
  const hostOf = (url: string): string => URL.parse(url)?.hostname ?? '';
  if (isOllama(provider)) return address(config, 'ollamaUrl');
  if (provider === 'custom') return config.aiCustomUrl?.trim().replace(/\?.*/, '') ?? '';
  if (!managed) return isVendor(provider) ? hostOf(address(config, vendors[provider].url)) : 'unknown';
  const proxy = hostOf(address(config, 'aiProxyUrl'));
  return proxy ? `${proxy} (zovira AI proxy)` : 'zovira AI proxy';
}

function detailsOf(config: Config, report: CallReport): ModelCall {
  const provider = report.provider || chosenProvider(config);
  const local = runsHere(config, provider);
  const count = (value: number = 0): number => Math.round(value) || 0;
  return {
    provider,
    feature: report.feature ?? '',
    featureAt: report.featureAt ?? '',
    model: report.model ?? '',
    host: _aiEgressHost(config, provider, report.managed),
    local,
    leftTheMachine: !local && !report.refused,
    promptChars: report.refused ? 0 : count(report.promptChars),
    toolsCalled: count(report.toolsCalled),
    toolNames: report.toolNames ?? '',
    actionsProduced: count(report.actionsProduced),
    turns: count(report.turns),
    hitTurnCap: Boolean(report.hitTurnCap),
    why: report.why ?? '',
    truncated: Boolean(report.truncated),
    budget: count(report.budget),
    charsBefore: count(report.charsBefore),
    cut: count(report.cut),
    promptCut: count(report.promptCut),
    spilled: Boolean(report.spilled),
    tools: count(report.tools),
    ok: report.ok !== false && !report.hitTurnCap,
    error: (report.error ?? '').slice(0, 200),
    ms: count(report.ms),
  };
}

/** The lines of a file from its end, read piece by piece; none where there is no such file. */
async function* linesBackwards(path: string): AsyncGenerator<string> {
  if (!statSync(path, { throwIfNoEntry: false })) return;
  const file = await open(path);
  try {
    let rest = Buffer.alloc(0);
    for (let end = (await file.stat()).size; end > 0; end -= pieceSize) {
      const size = Math.min(pieceSize, end);
      const { buffer } = await file.read(Buffer.alloc(size), 0, size, end - size);
      const piece = Buffer.concat([buffer, rest]);
      const firstWhole = end === size ? 0 : piece.indexOf('\n') + 1 || piece.length;
      rest = piece.subarray(0, firstWhole);
      yield* piece.toString('utf8', firstWhole).split('\n').filter(Boolean).reverse();
    }
  } finally {
    await file.close();
  }
}

export function makeAiAudit(app: App): AiAudit {
  const path = join(app.dataDir, 'ai-audit.log');
  const previous = join(app.dataDir, 'ai-audit.1.log');

  const logAiAction: AiAudit['logAiAction'] = (entry) => {
    const { chatType, userQuery = '', actionType = '', entityType = '', entityId = '', entityLabel = '', details = {} } = entry;
    const stamp = { id: `AiAud-${randomBytes(5).toString('hex')}`, timestamp: new Date(app.now()).toISOString() };
    const line: AiAuditLine = {
      ...stamp,
      chatType: chatType || 'dashboard',
      userQuery,
      actionType,
      entityType,
      entityId,
      entityLabel,
      details,
    };
    try {
      if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > fileLimit) renameSync(path, previous);
      appendFileSync(path, `${JSON.stringify(line)}\n`, { mode: 0o600 });
    } catch (error) {
      app.log(`[ai-audit] log failed: ${reasonOf(error)}`);
    }
  };

  /** Lines may come meanwhile: those are taken over in the moment in which the new file takes its place. */
  async function rewriteFile(file: string, change: (text: string) => string): Promise<void> {
    const next = `${file}.part`;
    await writeFile(next, '', { mode: 0o600 });
    let [done, rest] = [0, Buffer.alloc(0)];
    for await (const piece of createReadStream(file, { highWaterMark: pieceSize }) as AsyncIterable<Buffer>) {
      const all = Buffer.concat([rest, piece]);
      const end = all.lastIndexOf('\n') + 1;
      rest = all.subarray(end);
      done += end;
      await appendFile(next, change(all.toString('utf8', 0, end)));
      await pause();
    }
    const late = Buffer.alloc(statSync(file).size - done);
    const opened = openSync(file, 'r');
    readSync(opened, late, 0, late.length, done);
    closeSync(opened);
    appendFileSync(next, change(late.toString()));
    renameSync(next, file);
  }

  return {
    logAiAction,
    async rewrite(change) {
      for (const file of [previous, path]) if (existsSync(file)) await rewriteFile(file, change);
    },
    _aiEgressLog(config, report) {
      const { task = '', taskUndeclared, chatType, entityType, entityId } = report;
      logAiAction({
        chatType: chatType || 'ai_call',
        actionType: 'model_call',
        userQuery: taskUndeclared ? `${task} (undeclared → routed as draft)` : task,
        entityType,
        entityId,
        details: { ...detailsOf(config, report.feature ? report : { ...report, ...callerOf(new Error()) }) },
      });
    },
    async *newestFirst() {
      for (const file of [path, previous])
        for await (const text of linesBackwards(file)) {
          // A crash can leave half a line.
          const line = jsonIn<AiAuditLine>(text);
          if (line) yield line;
        }
    },
  };
}

const isOf = ({ actionType, details }: AiAuditLine, part: AuditPart): boolean =>
  part === 'left' ? details.leftTheMachine === true : actionType !== 'model_call';

export const answerAuditLog: Answered = answer(
  aiAuditLog,
  { limit: z.coerce.number().int().positive().optional(), only: z.enum(['left', 'actions']).optional() },
  async ({ limit = 100, only }, app) => {
    const entries: AiAuditLine[] = [];
    for await (const line of app.use(aiAudit).newestFirst())
      if ((!only || isOf(line, only)) && entries.push(line) >= Math.min(limit, 2000)) break;
    return { ok: true, entries };
  },
);
