import { expose } from '#core/page/handlers.ts';
import { _zvCfgEnsure } from './config.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _zvCfgEnsure: typeof _zvCfgEnsure;
  }
}
expose({ _zvCfgEnsure });
