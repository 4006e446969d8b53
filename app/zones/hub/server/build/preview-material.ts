// The builder asks for a preview at each pause in the typing: what it read of the record is kept until one of its tables changes.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import type { Table } from '#core/shared/records.ts';
import { components, zoneMaterial, type Components, type ZoneMaterial } from '../door.ts';

export interface Material {
  threads(entityType: string, entityId: string): ReturnType<ZoneMaterial['_roomEntityEmails']>;
  /** Live ones are read from their sources again. */
  components(entityType: string, entityId: string): ReturnType<Components['_roomEntityComponents']>;
}

export function freshMaterial(app: App): Material {
  return {
    threads: (type, id) => app.use(zoneMaterial)._roomEntityEmails(type, id),
    components: (type, id) => app.use(components)._roomEntityComponents(type, id, { refresh: true }),
  };
}

export const previewMaterial: Service<Material> = service('what previews of zones read');

/** One record at a time, as the builder holds one zone. */
export function makePreviewMaterial(app: App): Material {
  const { store } = app;
  const fresh = freshMaterial(app);
  let subject: [entityType: string, entityId: string] = ['', ''];
  /** The version to which the refresh itself has brought the components. */
  let refreshed = -1;
  const versions = (tables: readonly Table[]): string => [...subject, ...tables.map((table) => store.tableVersion(table))].join();
  const threads = keptBy(
    app,
    'the mail in previews of zones',
    () => versions(['email', 'email_send', 'contact', 'company']),
    () => fresh.threads(...subject),
  );
  const held = keptBy(
    app,
    'the data in previews of zones',
    () => `${versions(['psi_audit', 'account_brief'])},${store.tableVersion('component') === refreshed || store.tableVersion('component')}`,
    async () => {
      const found = await fresh.components(...subject);
      refreshed = store.tableVersion('component');
      return found;
    },
  );
  return {
    threads: (...of) => ((subject = of), threads()),
    components: (...of) => ((subject = of), held()),
  };
}
