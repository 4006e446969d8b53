import { expose } from '#core/page/handlers.ts';
import './custom/index.ts';
import './duplicates/index.ts';
import { addListPanels, goCustomEntity } from './lists/panels.ts';
import './review/index.ts';
import { _builtinEntityDef, _edtDef, _edtDefByType, _edtFollow } from './types.ts';
import './types/index.ts';
import { _loadCustomEntityNav } from './types/nav.ts';

interface Types {
  _builtinEntityDef: typeof _builtinEntityDef;
  _edtDef: typeof _edtDef;
  readonly _edtDefByType: typeof _edtDefByType;
  _edtFollow: typeof _edtFollow;
  goCustomEntity: typeof goCustomEntity;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Types {}
}
expose({ _builtinEntityDef, _edtDef, _edtDefByType, _edtFollow, goCustomEntity } satisfies Types);
addListPanels();
void _loadCustomEntityNav();
