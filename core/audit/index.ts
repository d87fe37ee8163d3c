import { localizeAuditEntry } from './entries.ts'
import { formatAuditDescription, summarizeChanges } from './sentences.ts'
import {
  ACTION_MAP,
  ENTITY_MAP,
  FIELD_MAP,
  isSensitiveKey,
  MODULE_MAP,
  ROLE_MAP,
  SENSITIVE_KEYS,
  translateAction,
  translateEntity,
  translateField,
  translateModule,
  translateRole,
  translateValue,
  VALUE_MAP,
} from './vocabulary.ts'
import { formatValue, getChangesBreakdown } from './wording.ts'

/** The texts of the audit trail, for page scripts that import no modules. */
export const QorveliumAuditLocalization = {
  MODULE_MAP,
  ENTITY_MAP,
  ACTION_MAP,
  ROLE_MAP,
  FIELD_MAP,
  VALUE_MAP,
  SENSITIVE_KEYS,
  translateModule,
  translateEntity,
  translateAction,
  translateRole,
  translateField,
  translateValue,
  formatValue,
  isSensitiveKey,
  formatAuditDescription,
  summarizeChanges,
  getChangesBreakdown,
  localizeAuditEntry,
}
