export { _ceEditTypeClick, _ceOpenLinkedRecord, _customEntityBackToList, _customEntityOpenDetail } from './open.ts';
export { _ceSlug } from '../../shared/slug.ts';
export { fields as _ceUniqueFields } from '../../shared/type-definition.ts';
