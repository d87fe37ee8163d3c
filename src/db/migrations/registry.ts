import type { Connection } from '../connection.ts'
import { v1 } from './001_baseline_v1_0_0.ts'
import { v2 } from './002_update_v1_0_1_perf_and_audit.ts'
import { v3 } from './003_erp_payments_and_accounting_v1_0_2.ts'
import { v4 } from './004_calculation_engine_and_lookups.ts'
import { v5 } from './005_multi_warehouse_and_chart_of_accounts.ts'
import { v6 } from './006_user_authentication_and_username_consistency.ts'
import { v7 } from './007_superadmin_login_attempts.ts'
import { v8 } from './008_phase3_advanced_inventory_manufacturing_costing.ts'
import { v10 } from './010_phase5_personalized_dashboard_and_contact_settings.ts'
import { v11 } from './011_sales_and_purchase_warehouse_tracking.ts'
import { v12 } from './012_customer_and_supplier_subaccounts.ts'
import { v13 } from './013_dynamic_customer_and_supplier_subaccounts.ts'
import { v14 } from './014_account_safe_deletion_and_deactivation.ts'
import { v15 } from './015_cleanup_specified_placeholder_accounts.ts'
import { v16 } from './016_restore_hierarchy_and_warehouse_integration.ts'
import { v17 } from './017_separate_warehouses_from_gl_accounts.ts'
import { v18 } from './018_link_warehouses_to_inventory_control_account.ts'
import { v19 } from './019_supplier_hierarchy_and_accounting_reconciliation.ts'
import { v20 } from './020_opening_and_adjustment_entries_and_fiscal_periods.ts'
import { v21 } from './021_employee_accounting_integration.ts'
import { v22 } from './022_customer_supplier_account_code_expansion.ts'
import { v23 } from './023_customer_supplier_account_code_restructure.ts'
import { v24 } from './024_correct_customer_supplier_hierarchies_and_sundry_codes.ts'
import { v25 } from './025_fiscal_year_management_and_active_flag.ts'
import { v26 } from './026_warehouse_subaccount_integration_and_remove_1200.ts'
import { v27 } from './027_inventory_account_rename_and_parent_trial_balance_aggregation.ts'
import { v28 } from './028_cash_and_bank_account_classification_and_dashboard_sync.ts'
import { v29 } from './029_default_warehouse_account_1200_to_123000_and_name_sync.ts'
import { v30 } from './030_remove_fixed_default_warehouse_and_isolate_operational_inventory.ts'
import { v31 } from './031_fix_local_customer_supplier_sequences_and_cogs_posting.ts'
import { v32 } from './032_safely_remove_empty_rent_accounts_and_unblock_customer_codes.ts'
import { v33 } from './033_safely_delete_empty_account_125004.ts'
import { v34 } from './034_configurable_fiscal_year_frequency.ts'
import { v35 } from './035_financial_reporting_account_mappings.ts'
import { v36 } from './036_manufacturing_product_classification_and_bom_foundation.ts'
import { v37 } from './037_manufacturing_production_order_lifecycle_and_requirements.ts'
import { v38 } from './038_manufacturing_inventory_movements_and_idempotency.ts'
import { v39 } from './039_production_costing_and_allocations.ts'
import { v40 } from './040_manufacturing_bom_printing_permissions.ts'
import { v41 } from './041_manufacturing_bom_output_unit.ts'
import { v42 } from './042_hr_master_data_departments_positions_and_employee_fields.ts'
import { v43 } from './043_hr_phase2_attendance_shifts_and_leaves.ts'
import { v44 } from './044_hr_phase3_salary_components_and_employee_advances.ts'
import { v45 } from './045_hr_phase4_payroll_runs_and_batch_processing.ts'
import { v46 } from './046_fix_employee_subaccount_numbering_under_235.ts'
import { v48 } from './048_persistent_notifications_and_audit.ts'
import { v55 } from './055_sales_and_purchase_returns_workflow.ts'
import { v56 } from './056_company_deletion_tombstones_and_audit_separation.ts'
import { v57 } from './057_signed_local_wipe_queue_and_commands.ts'
import { v60 } from './060_superadmin_settings_and_session_security.ts'
import { v62 } from './062_company_remote_commands_and_local_queue.ts'
import { v63 } from './063_production_order_authoritative_actual_costs.ts'
import { v64 } from './064_audit_log_immutable_entity_snapshots.ts'
import { v65 } from './065_answers_to_forms.ts'
import { v66 } from './066_stock_by_day.ts'
import { v67 } from './067_lots_of_stock_moves.ts'
import { v68 } from './068_worth_of_stock_by_day.ts'
import { v69 } from './069_units_of_salary_components.ts'
import { v70 } from './070_balances_by_day.ts'
import { v72 } from './072_plans_of_production_orders.ts'
import { v73 } from './073_invoices_paid_by_vouchers.ts'
import { v74 } from './074_days_of_receipts_and_scrap.ts'
import { v75 } from './075_list_of_entries_by_index.ts'
import { v76 } from './076_counts_of_their_year.ts'
import { v77 } from './077_fractions_of_stock.ts'
import { v87 } from './087_goods_of_years_left.ts'
import { v88 } from './088_costs_of_each_year.ts'
import { v89 } from './089_balances_over_years.ts'
import { v90 } from './090_returns_settle_invoices.ts'
import { v91 } from './091_places_in_the_day.ts'
import { v92 } from './092_chosen_lines_of_statements.ts'
import { v96 } from './096_amounts_fixed_by_overrides.ts'
import { v97 } from './097_shelves_by_index.ts'
import { v102 } from './102_counts_as_differences.ts'
import { v104 } from './104_materials_in_goods.ts'
import { v110 } from './110_latin_digits_of_codes.ts'
import { v113 } from './113_companies_that_file.ts'
import { v114 } from './114_purposes_of_accounts.ts'
import { v116 } from './116_paid_at_once.ts'
import { v120 } from './120_costs_of_packs.ts'
import { v124 } from './124_payments_of_drafts.ts'
import { v125 } from './125_losses_of_closed_orders.ts'
import { v126 } from './126_indexes_for_later_years.ts'
import { v128 } from './128_returns_by_id_of_invoice.ts'
import { v130 } from './130_costs_of_production_by_day.ts'
import { v132 } from './132_drafts_by_index.ts'
import { v142 } from './142_codes_of_companies.ts'
import { v160 } from './160_moves_by_fewer_indexes.ts'
import { v175 } from './175_moves_by_one_index.ts'
import { v181 } from './181_costs_of_sold_goods.ts'
import { v182 } from './182_entries_that_repeat_a_year.ts'
import { v183 } from './183_places_of_purchase_discounts.ts'
import { v186 } from './186_ends_of_orders.ts'
import { v187 } from './187_days_of_entered_costs.ts'
import { v188 } from './188_materials_of_cancelled_orders.ts'
import { v189 } from './189_absence_in_payroll_runs.ts'
import { v194 } from './194_kinds_of_payment_accounts.ts'
import { v196 } from './196_accounts_added_again.ts'
import { v197 } from './197_contents_of_filed_invoices.ts'
import { v198 } from './198_prices_with_tax.ts'
import { v200 } from './200_leave_days_set_by_hand.ts'
import { v203 } from './203_purposes_of_warehouse_documents.ts'
import { v206 } from './206_discounts_in_per_cent.ts'
import { v213 } from './213_goods_before_invoice.ts'
import { v214 } from './214_lines_by_name_and_category.ts'

export interface Migration {
  version: number
  /** Recorded in the file and part of the checksum: never change the name of a migration that has been delivered. */
  name: string
  description: string
  /** Runs in its own transaction. An exception rolls it back. */
  up(connection: Connection): void
}

/**
 * All migrations in ascending order. A new one gets a number above the last, never one of the gaps: earlier versions of the
 * program recognise newer data by the highest number.
 */
export const MIGRATIONS: readonly Migration[] = [
  v1,
  v2,
  v3,
  v4,
  v5,
  v6,
  v7,
  v8,
  v10,
  v11,
  v12,
  v13,
  v14,
  v15,
  v16,
  v17,
  v18,
  v19,
  v20,
  v21,
  v22,
  v23,
  v24,
  v25,
  v26,
  v27,
  v28,
  v29,
  v30,
  v31,
  v32,
  v33,
  v34,
  v35,
  v36,
  v37,
  v38,
  v39,
  v40,
  v41,
  v42,
  v43,
  v44,
  v45,
  v46,
  v48,
  v55,
  v56,
  v57,
  v60,
  v62,
  v63,
  v64,
  v65,
  v66,
  v67,
  v68,
  v69,
  v70,
  v72,
  v73,
  v74,
  v75,
  v76,
  v77,
  v87,
  v88,
  v89,
  v90,
  v91,
  v92,
  v96,
  v97,
  v102,
  v104,
  v110,
  v113,
  v114,
  v116,
  v120,
  v124,
  v125,
  v126,
  v128,
  v130,
  v132,
  v142,
  v160,
  v175,
  v181,
  v182,
  v183,
  v186,
  v187,
  v188,
  v189,
  v194,
  v196,
  v197,
  v198,
  v200,
  v203,
  v206,
  v213,
  v214,
]
