import { type Dictionary, dictionary } from './dictionary.ts'

/** Arabic names of record types. */
export const ENTITY_MAP: Dictionary = dictionary({
  // Ledger
  Account: 'حساب مالي',
  ChartOfAccounts: 'دليل الحسابات',
  JournalEntry: 'قيد يومية',
  OpeningJournalEntry: 'قيد افتتاحي',
  AdjustmentJournalEntry: 'قيد تسوية',
  FiscalYear: 'سنة مالية',
  AccountingPeriod: 'فترة محاسبية',
  CostCenter: 'مركز تكلفة',
  Expense: 'مصروف',

  // Parties and trade
  Customer: 'عميل',
  Supplier: 'مورد',
  Invoice: 'فاتورة',
  SalesInvoice: 'فاتورة مبيعات',
  PurchaseInvoice: 'فاتورة مشتريات',
  SalesReturn: 'مردود مبيعات',
  PurchaseReturn: 'مردود مشتريات',
  'Payment PaymentVoucher': 'سند مالي',
  CustomerReceipt: 'سند قبض من عميل',
  SupplierPayment: 'سند صرف لمورد',
  Project: 'مشروع',

  // Stock and manufacturing
  Product: 'صنف',
  Warehouse: 'مستودع',
  'StockMove StockTransfer': 'حركة مخزنية',
  WarehouseDocument: 'مستند مخزني',
  'Lot ProductLot': 'تشغيلة',
  'Serial ProductSerial': 'رقم تسلسلي',
  Bom: 'قائمة مواد',
  ProductionOrder: 'أمر إنتاج',

  // Staff
  Employee: 'موظف',
  Department: 'قسم',
  Position: 'وظيفة',
  'WorkShift Shift': 'وردية عمل',
  AttendanceRecord: 'سجل حضور',
  LeaveType: 'نوع إجازة',
  LeaveRequest: 'طلب إجازة',
  'LeaveBalance EmployeeLeaveBalance': 'رصيد إجازات',
  SalaryComponent: 'مكون راتب',
  EmployeeSalaryComponent: 'مكون راتب لموظف',
  EmployeeAdvance: 'سلفة موظف',
  AdvanceInstallment: 'قسط سلفة',
  PayrollRun: 'مسير رواتب',
  PayrollRecord: 'سجل راتب',

  // Company and users
  Company: 'منشأة',
  CompanyData: 'بيانات المنشأة',
  CompanySettings: 'إعدادات المنشأة',
  EtaSettings: 'إعدادات الفوترة الإلكترونية',
  Branch: 'فرع',
  User: 'مستخدم',
  Role: 'دور وظيفي',
  RolePermissions: 'صلاحيات دور وظيفي',
  'Permission PermissionCheck': 'صلاحية',
  'MenuPreferences UserMenuPreferences': 'تخصيص القائمة الجانبية',
  'DashboardPreferences UserDashboardPreferences': 'تخصيص لوحة التحكم',
  Session: 'جلسة دخول',
  Notification: 'إشعار',

  // System and platform
  Backup: 'نسخة احتياطية',
  Database: 'قاعدة البيانات',
  System: 'النظام',
  Platform: 'المنصة',
  SuperAdminUser: 'مسؤول منصة',
  SecurityConfiguration: 'إعدادات الأمان',
  SystemConfiguration: 'إعدادات النظام',
  'Inquiry CustomerInquiry': 'استفسار عميل',
  'General TenantEntity': 'سجل عام',
})
