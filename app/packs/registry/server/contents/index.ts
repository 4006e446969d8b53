import type { Pack } from '../../shared/pack.ts';
import { AGENCY } from './agency.ts';
import { CONTRACTING } from './contracting.ts';
import { INSURANCE } from './insurance.ts';
import { LENDING } from './lending.ts';
import { MARKETING } from './marketing.ts';
import { PROPERTY_MANAGEMENT } from './property-management.ts';
import { RECRUITING } from './recruiting.ts';
import { SALES } from './sales.ts';

/** The lines of work that need no code of their own; others come with their feature. */
export const contents: Pack[] = [PROPERTY_MANAGEMENT, SALES, LENDING, CONTRACTING, MARKETING, INSURANCE, RECRUITING, AGENCY];
