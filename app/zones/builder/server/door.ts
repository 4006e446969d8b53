import type { App } from '#core/server/app.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { ZoneKey } from '../shared/routes.ts';

export { docKey, documentPieces } from './ask/context.ts';
export { productInfo } from './product.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What a record's new zone starts with beside the usual blocks, or in the place of those of the same kind. */
    zoneStart?(zone: ZoneKey, app: App): Block[] | Promise<Block[]>;
  }
}
