import type { Method } from './wire';

/**
 * Every name that a request or a push can have. An area describes its methods in the file beside this one, and only
 * those can be sent; the others are named here for rules that speak of them.
 */
export type SocketMethod =
  | Method
  | 'clubContacts'
  | 'getFilteredEvents'
  | 'postInvoiceToXero'
  | 'pushLog'
  | 'scanOverdueStripeInvoices';
