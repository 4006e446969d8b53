import { blockId, defaultBlocks, normalizeBlocks } from '../../shared/page-design.ts';
import { render, tick, videoEmbed } from './render.ts';

interface EventBlocks {
  defaults: typeof defaultBlocks;
  normalize: typeof normalizeBlocks;
  uid: typeof blockId;
  render: typeof render;
  videoEmbed: typeof videoEmbed;
  tick: typeof tick;
}
/** All that is done with the blocks of a registration page. */
export const zvEventBlocks: EventBlocks = { defaults: defaultBlocks, normalize: normalizeBlocks, uid: blockId, render, videoEmbed, tick };
