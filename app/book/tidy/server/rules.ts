import { lstat } from 'node:fs/promises';
import { basename, dirname, extname, resolve } from 'node:path';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { fromHome } from '#core/server/home-folder.ts';
import type { Write } from '#core/server/store.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { Move, TidyRule, Unmoved } from '../shared/tidy.ts';
import { makeAccountFinder } from './accounts.ts';
import { apply, putBack } from './runs.ts';
import { folderOf, rulesOf } from './watches.ts';

export function _tidyRuleMatch(app: App, rule: TidyRule, filePath: string): boolean {
  const name = basename(filePath).toLowerCase().normalize();
  const extensions = rule.exts
    .toLowerCase()
    .split(/[\s,]+/)
    .map((one) => one.replace(/^\*?\./, ''))
    .filter(Boolean);
  const words = rule.match
    .toLowerCase()
    .normalize()
    .split('|')
    .map((word) => word.trim())
    .filter(Boolean);
  return (
    folderOf(app, rule) === dirname(filePath) &&
    (!extensions.length || extensions.includes(extname(name).slice(1))) &&
    (!words.length || words.some((word) => name.includes(word)))
  );
}

/** Nothing for an `auto` rule when the name holds no account: the next rule is asked then. */
async function destOf(app: App, { action, targetId, targetName = '' }: TidyRule, name: string): Promise<string | undefined> {
  if (action !== 'auto') return action === 'account' ? `account:${targetId}` : `folder:${targetName}`;
  const account = (await makeAccountFinder(app))(name);
  return account && `account:${account.id}`;
}

interface Batch {
  moves: Move[];
  failed: Promise<Unmoved[]>;
}
/** By folder, the files that the rules are filing. */
export const newcomers: Service<Map<string, Batch>> = service('new files that the rules file');

/** The first file is moved at once, for the app may quit; those that come meanwhile go along in the same run. */
function fileTogether(app: App, dir: string, move: Move): Promise<Unmoved[]> {
  const batches = app.use(newcomers);
  const open = batches.get(dir);
  if (open) {
    open.moves.push(move);
    return open.failed;
  }
  const moves = [move];
  function* arriving(): Generator<Move> {
    yield* moves;
    batches.delete(dir);
  }
  const failed = apply(app, dir, arriving(), true).then((run) => run.failed);
  batches.set(dir, { moves, failed });
  return failed;
}

/** Files a new file by the oldest rule that has a place for it. */
export async function fileByRules(app: App, given: string): Promise<boolean> {
  const path = resolve(fromHome(app, given));
  const [name, file] = [basename(path), await lstat(path).catch(() => undefined)];
  // Some browsers hold a download's name with an empty file until all of it has come.
  if (!file?.isFile() || !file.size || app.use(putBack).get(path) === file.mtimeMs) return false;
  for (const rule of rulesOf(app).filter((one) => one.enabled !== false && _tidyRuleMatch(app, one, path))) {
    const dest = await destOf(app, rule, name);
    if (!dest) continue;
    const failure = (await fileTogether(app, dirname(path), { name, dest })).find((one) => one.name === name);
    if (failure) app.log(`[tidy] ${name} was not filed: ${failure.error}`);
    return !failure;
  }
  return false;
}

/** A rule knows its folder by name, for the first file may have to make it; renamed, it is still the one that is meant. */
export async function followFolder(app: App, { table, record, previous }: Write): Promise<void> {
  if (table !== 'folder' || !previous || previous['name'] === record['name']) return;
  const isIts = ({ action, targetName }: TidyRule): boolean =>
    action === 'folder' && comparable(targetName) === comparable(previous['name']);
  for (const { id } of rulesOf(app).filter(isIts))
    await app.store.patch('tidy_rule', id, { targetName: String(record['name']) }, { actor: 'system' });
}
