import { service, type Service } from '#core/server/feature.ts';
import type { RecordCycles } from './cycles.ts';

export const recordCycles: Service<RecordCycles> = service('the cycles of record sync');
