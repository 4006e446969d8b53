// Run before a package is built: stops the build when Electron misses settled patches, which carry Chromium's security fixes.
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** A release must have been out this long before it is asked for. */
const SETTLE_DAYS = 7;
const dayMs = 86_400_000;
/** An Electron that is this many majors old gets no more fixes. */
const majorsSupported = 3;

export interface Verdict {
  ok: boolean;
  pinned: string;
  newest: string;
  /** How many settled patches it misses. */
  behind: number;
  /** Newer patches that have not settled. */
  fresh: string[];
  majorsNewer: number;
  unsupported: boolean;
}
export type Judged = Verdict | { ok: false; error: string };

interface Tree {
  root: string;
  pinned?: string | undefined;
  installed?: string | undefined;
}
/** Version by version, when it came out. */
type Times = Record<string, string>;

const isExact = (version: string): boolean => /^\d+\.\d+\.\d+$/.test(version);
const numbers = (version: string): number[] => version.split('.').map(Number);
const majorOf = (version: string): number => numbers(version)[0] ?? 0;
const compare = (a: string, b: string): number => {
  const [left, right] = [numbers(a), numbers(b)];
  return left.map((number, at) => number - (right[at] ?? 0)).find((difference) => difference !== 0) ?? 0;
};

export function judge(pinned: string, times: Times, nowMs: number, settleDays: number = SETTLE_DAYS): Judged {
  if (!isExact(pinned)) return { ok: false, error: `The pinned Electron version is not an exact version: ${pinned}` };
  const releases = Object.keys(times).filter((version) => isExact(version) && !Number.isNaN(Date.parse(times[version] ?? '')));
  const line = releases.filter((version) => majorOf(version) === majorOf(pinned)).sort(compare);
  const isSettled = (version: string): boolean => nowMs - Date.parse(times[version] ?? '') >= settleDays * dayMs;
  const isNewer = (version: string): boolean => compare(version, pinned) > 0;
  const settled = line.filter(isSettled);
  const behind = settled.filter(isNewer).length;
  const majorsNewer = Math.max(majorOf(pinned), ...releases.map(majorOf)) - majorOf(pinned);
  return {
    ok: behind === 0,
    pinned,
    newest: settled.at(-1) ?? pinned,
    behind,
    fresh: line.filter((version) => isNewer(version) && !isSettled(version)),
    majorsNewer,
    unsupported: majorsNewer >= majorsSupported,
  };
}

/** What to tell the one who builds; `<folder>` stands for the tree. */
export function words(verdict: Judged): string[] {
  if ('error' in verdict) return [verdict.error];
  const { ok, pinned, newest, behind, fresh, majorsNewer, unsupported } = verdict;
  const advice = ok
    ? [`Electron ${pinned} is the newest settled patch of its line.`]
    : [
        `Electron ${pinned} is ${behind} patch release${behind === 1 ? '' : 's'} behind: ${newest} is out.`,
        "Patch releases carry the browser engine's security fixes. To move:",
        '  1. quit the owner app',
        `  2. cd <folder> && env -u NODE_ENV npm install --save-dev --save-exact electron@${newest}`,
        '  3. start the app again, then build',
        'Or build anyway with SHELL_BEHIND_OK=1.',
      ];
  if (fresh.length) advice.push(`Newer but less than ${SETTLE_DAYS} days old, so not asked for yet: ${fresh.join(', ')}.`);
  if (unsupported) {
    advice.push(
      `Note: Electron ${majorOf(pinned)} is ${majorsNewer} majors behind the newest and no longer gets fixes. Plan the move to a supported major.`,
    );
  }
  return advice;
}

/** When each version came out, as the package registry tells; nothing when it doesn't answer. */
async function fetchTimes(
  registry: string = process.env['npm_config_registry'] ?? 'https://registry.npmjs.org/',
): Promise<Times | undefined> {
  try {
    const answer = await fetch(new URL('electron', registry), {
      headers: { accept: 'application/json' },
      signal: AbortSignal.timeout(15_000),
    });
    return answer.status === 200 ? ((await answer.json()) as { time?: Times }).time : undefined;
  } catch {
    return undefined;
  }
}

/** Judges each tree, by default this project, and gives the exit code. */
export async function main(folders: string[] = [], say: (line: string) => void = console.log): Promise<number> {
  const trees = (folders.length ? folders : [join(import.meta.dirname, '..', '..', '..')]).map(readTree);
  const times = await fetchTimes();
  if (!times) {
    say(
      `  • Electron ${trees.map(({ installed, pinned }) => installed ?? pinned).join(' / ')}: the registry did not answer, so whether it is current was NOT checked.`,
    );
    return 0;
  }
  const good = trees.map((tree) => tellTree(tree, times, trees.length > 1, say));
  if (good.every(Boolean)) return 0;
  if (process.env['SHELL_BEHIND_OK'] !== '1') return 1;
  say('  • SHELL_BEHIND_OK: building anyway.');
  return 0;
}

function tellTree({ root, pinned, installed }: Tree, times: Times, isOneOfMany: boolean, say: (line: string) => void): boolean {
  const home = root.replace(process.env['HOME'] ?? homedir(), '~');
  const version = installed ?? pinned;
  if (!version) {
    say(`  ! ${home}: no Electron version is in its manifest or its installed packages.`);
    return false;
  }
  const wanted = pinned?.replace(/^[\^~]/, '');
  if (installed && wanted && installed !== wanted) {
    say(
      `  ! ${home}: the manifest asks for Electron ${wanted}, and ${installed} is installed. The installed one is what gets packaged. Run npm install there again.`,
    );
  }
  const verdict = judge(version.replace(/^[\^~]/, ''), times, Date.now());
  for (const [at, line] of words(verdict).entries()) {
    say(`  ${verdict.ok ? '•' : '!'} ${line.replace('<folder>', home)}${isOneOfMany && at === 0 ? `  [${home}]` : ''}`);
  }
  return verdict.ok;
}

function readTree(folder: string): Tree {
  const root = resolve(folder);
  const read = (file: string): Record<string, unknown> => {
    try {
      return JSON.parse(readFileSync(join(root, file), 'utf8')) as Record<string, unknown>;
    } catch {
      return {};
    }
  };
  const { devDependencies, dependencies } = read('package.json') as Record<string, Record<string, string> | undefined>;
  return {
    root,
    pinned: devDependencies?.['electron'] ?? dependencies?.['electron'],
    installed: read('node_modules/electron/package.json')['version'] as string | undefined,
  };
}

if (import.meta.main) process.exitCode = await main(process.argv.slice(2));
