import { Session, type Runtime } from 'node:inspector/promises';
import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root } from '../tools/build-page.ts';

/** A while of this thread, as `performance.now` tells it. */
export interface While {
  from: number;
  until: number;
}

/** Notes what this thread does from now on. The function that it gives ends that, and names for each of some whiles the innermost function of ours that took most of it. */
export async function noteWork(): Promise<(whiles: readonly While[]) => Promise<string[]>> {
  const session = new Session();
  session.connect();
  await session.post('Profiler.enable');
  await session.post('Profiler.setSamplingInterval', { interval: 400 });
  await session.post('Profiler.start');
  const clock = Number(process.hrtime.bigint() / 1000n) - performance.now() * 1000;
  return async (whiles) => {
    const { profile } = await session.post('Profiler.stop');
    const frames = new Map(profile.nodes.map((node) => [node.id, node.callFrame]));
    const parents = new Map(profile.nodes.flatMap(({ id, children = [] }) => children.map((child) => [child, id])));
    let now = profile.startTime - clock;
    const samples = (profile.samples ?? []).flatMap((node, at) => {
      now += profile.timeDeltas?.[at] ?? 0;
      return frames.get(node)?.functionName === '(idle)' ? [] : { node, at: now / 1000 };
    });
    return whiles.map(({ from, until }) => {
      const first = samples.findIndex(({ at }) => at >= from);
      const counts = new Map<number, number>();
      let all = 0;
      for (let at = first; at >= 0 && at < samples.length && samples[at]!.at <= until; at += 1, all += 1)
        for (let id: number | undefined = samples[at]!.node; id !== undefined; id = parents.get(id))
          counts.set(id, (counts.get(id) ?? 0) + 1);
      // A child has a higher number than its parent.
      const most = [...counts].filter(([, count]) => count > all / 2).toSorted(([a], [b]) => b - a);
      return nameOf(most.flatMap(([id]) => frames.get(id) ?? []));
    });
  };
}

/** The first of these that stands in a file of ours. */
function nameOf(frames: readonly Runtime.CallFrame[]): string {
  const cleaned = frames[0]?.functionName === '(garbage collector)' ? 'memory is cleaned up, ' : '';
  const frame = frames.find(({ url }) => url.startsWith('file:'));
  return cleaned + (frame ? `${relative(root, fileURLToPath(frame.url))}:${frame.lineNumber + 1} ${frame.functionName}` : '');
}
