import { expect, test } from 'vitest';
import { inThread } from './thread.ts';

test('a file that unpacks to more than there is room for ends its thread, also while that is at work', async () => {
  const greedy = new URL('data:text/javascript,const all = [new Uint8Array(64 * 1024 ** 2)]; while (all.length);');
  await expect(inThread(greedy, {}, { seconds: 20, heapMb: 32 })).rejects.toThrow('too much memory');
});
