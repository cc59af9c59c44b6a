// What the app and the provider of card payments say to each other. The product's server never sees a card's number.

export interface CardDetails {
  number: string;
  /** From 1 to 12. */
  expMonth: number;
  /** In four digits. */
  expYear: number;
  cvc: string;
}

export interface CardBillingDetails {
  userName: string;
  lineOne: string;
  lineTwo: string;
  city: string;
  postCode: string;
  state: string;
  countryCode: string;
}

/** Saving a card or paying is one intent there. Who knows its secret may go on with it, and with nothing else. */
export interface IntentRequest {
  /** The product's public key. */
  key: string;
  clientSecret: string;
  /** The club's account, of a payment. */
  account?: string;
  /** To save it. */
  card?: CardDetails;
  billing?: CardBillingDetails;
  /** To pay with one that is saved. */
  paymentMethodId?: string;
}

export interface IntentState {
  id: string;
  status: 'requires_payment_method' | 'requires_confirmation' | 'requires_action' | 'succeeded';
  /** Why the card wasn't taken, in words for its owner. */
  error?: string;
  /** The page on which the bank asks whether it is really the card's owner. */
  challenge?: string;
}

/** Stands for a card, once. */
export interface CardToken {
  id: string;
  card: { id: string; brand: string; last4: string; funding: string; expMonth: number; expYear: number };
}
