import type { App } from '#core/server/app.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { ZoneKey } from '../shared/routes.ts';

export { docKey, documentPieces } from './ask/context.ts';
export { productInfo } from './product.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What a record's new zone starts with beside the usual blocks, or in the place of those of the same kind. */
    zoneStart?(zone: ZoneKey, app: App): Block[] | Promise<Block[]>;
    /** The name that a record's zone bears in place of its account's, which may have several such pages; nothing for another feature's. */
    zoneName?(zone: ZoneKey, app: App): string | undefined;
    /** The blocks of a zone that was published before, with what its record has new, and what that is; nothing for another feature's. */
    zoneNews?(zone: Zone, app: App): Promise<{ blocks: Block[]; news: string[] } | undefined>;
  }
}
