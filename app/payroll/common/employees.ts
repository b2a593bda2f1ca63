// Records of the staff, as the server answers them.

/** What everybody in the company sees of an employee: pickers and the time clock need no more. */
export interface EmployeeName {
  id: number;
  employee_number: string | null;
  first_name: string;
  last_name: string;
  /** First and last name. */
  employee_name: string;
  job_title: string | null;
  department: string | null;
  is_active: boolean;
}

export const employmentTypes = ['full-time', 'part-time', 'contractor'] as const;
export const payTypes = ['hourly', 'salary'] as const;
export type PayType = (typeof payTypes)[number];

/** The whole record. Those who run the payroll get it, and the employee their own. */
export interface Employee extends EmployeeName {
  email: string | null;
  phone: string | null;
  employment_type: string | null;
  pay_type: PayType | null;
  /** For an hour, or for a year. */
  pay_rate: string | null;
  pay_frequency: string | null;
  hire_date: string | null;
  termination_date: string | null;
  date_of_birth: string | null;
  /** '***-**-6789'. Sent back like that, it keeps the number on file. */
  ssn: string | null;
  /** The login user who is this employee. */
  user_id: number | null;
  is_synced_to_payroll: boolean;
  created_at: string;
  updated_at: string;
}

export interface EmergencyContact {
  id: number;
  employee_id: number;
  name: string;
  relationship: string | null;
  phone: string | null;
  is_primary: boolean;
}

export interface PayChange {
  id: number;
  employee_id: number;
  effective_date: string;
  pay_type: PayType;
  pay_rate: string;
  reason: string | null;
  created_by: number | null;
  created_at: string;
}

export interface EmployeeDocument {
  id: number;
  document_type: string;
  file_name: string;
  file_size: number;
  uploaded_at: string;
}

/** `GET /api/employees`: whole records only for those who run the payroll. */
export interface EmployeeList {
  employees: (EmployeeName & Partial<Employee>)[];
  departments: string[];
}

/** `GET /api/employees/:id` */
export interface EmployeeDetail {
  employee: Employee;
  emergency_contacts: EmergencyContact[];
  pay_history: PayChange[];
  documents: EmployeeDocument[];
}
