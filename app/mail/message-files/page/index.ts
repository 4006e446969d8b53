import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

const editor: Loader<typeof import('./editor.ts')> = loader(() => import('./editor.ts'));
const ofEditor = ['createTemplate', 'openTemplate', 'saveTemplate', 'showNewTemplate', 'switchTplTab', 'updatePreview'] as const;

type Editor = LaterOf<typeof editor, (typeof ofEditor)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Editor {}
}
expose(later(editor, ofEditor));

panel({ key: 'templates', label: 'Message file templates', icon: 'file', open: async (place) => (await editor()).openTemplates(place) });
