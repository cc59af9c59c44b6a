import type { Method } from './wire';

/**
 * The names of all requests and pushes. Those in `Method` are described in the other files of this folder. The others can't
 * be sent, and are only here because some rules mention them.
 */
export type SocketMethod =
  | Method
  | 'clubContacts'
  | 'getFilteredEvents'
  | 'postInvoiceToXero'
  | 'pushLog'
  | 'scanOverdueStripeInvoices';
