// What the app and the provider of card payments send each other. Card numbers never reach the product's own server.

export interface CardDetails {
  number: string;
  /** From 1 to 12. */
  expMonth: number;
  /** With four digits. */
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

/**
 * Asks the provider to save a card or take a payment, which it calls an intent. The secret gives access to this intent only.
 */
export interface IntentRequest {
  /** The product's public key. */
  key: string;
  clientSecret: string;
  /** The club's account at the provider. Only payments need it. */
  account?: string;
  /** A new card that is to be saved. */
  card?: CardDetails;
  billing?: CardBillingDetails;
  /** A saved card to pay with. */
  paymentMethodId?: string;
}

export interface IntentState {
  id: string;
  status: 'requires_payment_method' | 'requires_confirmation' | 'requires_action' | 'succeeded';
  /** Why the card was refused, in words for its owner. */
  error?: string;
  /** The bank's page on which the card's owner has to confirm the payment. */
  challenge?: string;
}

/** Stands for a card, and can be used only once. */
export interface CardToken {
  id: string;
  card: { id: string; brand: string; last4: string; funding: string; expMonth: number; expYear: number };
}
