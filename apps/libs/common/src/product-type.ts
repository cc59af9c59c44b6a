/** What kind of thing a club sells. Products and the lines of an invoice store this as `stripeProductTypeId`. */
export enum ProductType {
  MatchFee = 1000,
  Membership = 1001,
  Ticket = 1020,
  Fine = 1040,
  Merchandise = 1042,
  Donation = 1043,
  Credit = 1060,
  Pass = 1080,
}
