/** A file that is attached to an invoice. */
export interface Attachment {
  id: number;
  file_name: string;
  file_size: number | null;
  file_type: string | null;
  created_at: string;
}
