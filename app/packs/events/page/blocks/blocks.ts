import { blockId, defaultBlocks, normalizeBlocks } from '../../shared/page-design.ts';
import { render, tick, videoEmbed } from './render.ts';

/** All that is done with the blocks of a registration page. */
export const zvEventBlocks = { defaults: defaultBlocks, normalize: normalizeBlocks, uid: blockId, render, videoEmbed, tick };
