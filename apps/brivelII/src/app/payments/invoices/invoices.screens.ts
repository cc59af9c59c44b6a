import type { Signal } from '@angular/core';
import type { PaymentReviewRow } from '@app/events/data/event-review';
import type { Person } from '@app/shared/data/person';
import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product, ProductGroup, ProductTypeRecord } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { TakenAs } from './data/invoice-options.service';
import type { MembershipOption } from './data/membership-options';
import type { EventPurpose, FeeKind } from './data/quick-entries';
import type { Refused } from './data/refusals';
import type { KindTotals } from './data/report-rows';

// What other areas may open here.

export const membershipCards: ModalLoader<{ currentClub: ClubRecord; currentUser: CurrentUser }, void> = () =>
  import('./pages/membership-cards.page').then((m) => m.MembershipCardsComponent);

/** The short ways to charge somebody. Open it with `QuickLinksService.open`. */
export const paymentRequest: ModalLoader<{ productTarget?: ProductType; charged?: FeeKind }, void> = () =>
  import('./pages/payment-request.page').then((m) => m.PaymentRequestComponent);

// The pages of the quick links stand on their stack.

/** The teams for which something is to be done. */
export const teamChooser: PageLoader<{
  userTeams: ContactLabel[];
  purpose: EventPurpose;
  currentUser?: CurrentUser;
  currentClub?: ClubRecord;
  showBack?: boolean;
  fromQuickLinks?: boolean;
  navId?: string;
  showSearch?: boolean;
}> = () => import('./pages/team-chooser.page').then((m) => m.TeamChooserPage);

/** The events of one of them. */
export const eventSelector: PageLoader<{ myTeam: ContactLabel; purpose: EventPurpose }> = () =>
  import('@app/events/pages/event-selector.page').then((m) => m.EventSelectorComponent);

export const allocateFine: PageLoader<object> = () =>
  import('./pages/allocate-fine.page').then((m) => m.AllocateFineComponent);

/** Goods or donations, by the kind of product. */
export const sellProducts: PageLoader<{ productTypeId: ProductType; noBack?: boolean }> = () =>
  import('./pages/sell-products.page').then((m) => m.SellMerchandiseComponent);

/** Which of the club's products an event sells. Closes with their ids; several only of tickets and passes. */
export const chooseProduct: ModalLoader<
  { products: Product[]; productTypeId: number; event: Partial<EventFixture> },
  { selectedProductIds: number[] }
> = () => import('./pages/choose-product.page').then((m) => m.ChooseProductComponent);

export interface FreeAmountInputs {
  /** A gift to the club; else a fine. */
  forDonations?: boolean;
  products?: Product[];
  /** Begins with what it costs. */
  selectedProduct?: Product;
  /** Who is fined. */
  eventUser?: Contact;
  /** Among whom that is chosen. */
  memberList?: Contact[];
  event?: EventFixture;
  /** Who was only invited to it. They are fined in a match, at the club's price. */
  guests?: ReadonlySet<number>;
  /** Only for a basket: what was entered comes back, and nothing is sent. */
  createTempInvoice?: boolean;
  /** Begins with what lies in the basket. */
  tempInvoice?: BasketEntry;
  fromNewsfeed?: boolean;
}

export interface BasketEntry {
  name: string;
  amount: number;
  message: string;
}

/** Closes with the invoices of a donation, with an entry for a basket, or with the wish to take that out. */
export type FreeAmountResult = { stripeInvoices: Invoice[] } | BasketEntry | { remove: true };

/** Fines a member, or lets a person give something to the club. */
export const donationFine: ModalLoader<FreeAmountInputs, FreeAmountResult> = () =>
  import('./pages/donation-fine.page').then((m) => m.DonationFineModalComponent);

/** Says why something can't be done, and what can. Open it with `QuickLinksService.noAccess`. */
export const sorryPage: ModalLoader<{ refused: Refused }, 'product'> = () =>
  import('./pages/sorry.page').then((m) => m.SorryPageComponent);

/** What became of the invoices of an event. On a stack of pages it goes back there. */
export const eventPaymentsReview: ModalLoader<
  {
    eventFixtureId: number | string;
    contactLabelId?: number | string;
    feeType?: string;
    inModal?: boolean;
    inPaymentsCenter?: boolean;
  },
  void
> = () => import('@app/events/pages/event-payments-review.page').then((m) => m.EventPaymentsReviewPage);

/** Who of each of an event's teams has a ticket. */
export const ticketsByTeamScreen: ModalLoader<
  { event: EventFixture; invited: EventUser[]; rows: PaymentReviewRow[] },
  void
> = () => import('@app/events/pages/tickets-by-team.page').then((m) => m.TicketsByTeamPage);

/** An invoice to read and print. Open it with the class "invoice-modal". */
export const invoiceDetail: ModalLoader<{ invoice: Invoice; currentClub: ClubRecord }, void> = () =>
  import('./pages/invoice-detail.page').then((m) => m.InvoiceDetailComponent);

/** What is taken off an invoice: what a paid one brought, by its id, or an amount. */
export interface Credit {
  stripeInvoiceId?: number;
  amount?: number;
  clubIncome?: number;
  notes: string;
  /** Who gets a new one. */
  contact?: Contact;
}

export interface CreditInputs {
  /** Without one the credit waits for the member's next monthly payment. */
  invoice?: Invoice;
  user?: Contact;
  currentUser: CurrentUser;
  event?: EventFixture;
  fromAdmin?: boolean;
  /** Says what is asked, as it is by now. */
  owes?: Signal<string>;
  save: Save<Credit>;
}

/** Sends what was typed. The form stays as it is until that is done. */
export type Save<Typed> = (typed: Typed) => Promise<boolean>;

/** Open it with `InvoiceOptionsService.applyCreditNote`. */
export const creditNote: ModalLoader<CreditInputs, Credit> = () =>
  import('./pages/credit-note.page').then((m) => m.CreditNoteModalComponent);

/** Complete amounts, such as "12.50". */
export interface ChangedAmounts {
  cardCost: string;
  cashCost: string;
  notes: string;
}

/** Open it with `InvoiceOptionsService.editInvoice`. */
export const editInvoiceAmounts: ModalLoader<
  {
    header: string;
    owes: Signal<string>;
    invoice: Invoice;
    latest: Signal<Invoice>;
    save: Save<ChangedAmounts>;
  },
  ChangedAmounts
> = () => import('./pages/edit-invoice.page').then((m) => m.EditInvoiceModalComponent);

/** Open it with `InvoiceOptionsService.paidCashOrBACSMultiple`. `save` answers with those that are sent, as they are then. */
export const markInstalmentsPaid: ModalLoader<
  {
    header: string;
    message: string;
    invoices: Invoice[];
    kind: TakenAs;
    save: (invoicesPaid: Invoice[]) => Promise<Invoice[]>;
  },
  void
> = () => import('./pages/mark-instalments-paid.page').then((m) => m.MarkInstalmentsPaidModalComponent);

/** Which teams a member joins by paying. Closes with the same product and its `selectedContactLabelIds`. */
export const teamsToJoin: ModalLoader<
  {
    inModal?: boolean;
    product: MembershipOption;
    joinLabelOptions?: ContactLabel[];
    currentClub: ClubRecord;
  },
  MembershipOption
> = () => import('./components/membership-product.component').then((m) => m.MembershipProductComponent);

export interface MembershipInputs {
  targetUserAccountId?: number | string;
  stripeProductId?: number | string;
  /** The price whose teams are being chosen. */
  detail?: number | string;
  /** It is given to the member, who pays later. */
  adminView?: boolean;
  /** What the member was asked for already, which it takes the place of. */
  invoices?: Invoice[];
  onlyShowProductTypeId?: ProductType;
  /** Hears what was done, in place of closing. */
  callBack?: (outcome: MembershipOutcome) => void;
  clubSeason?: ClubSeason;
  /** For all who are ticked in a table, as `ClubProductsService.setSelectedUsers` knows them. */
  multiSelect?: boolean;
  previewFromProducts?: boolean;
  productGroup?: ProductGroup;
}

/** The new invoices: of one member, or of many by their id. */
export interface MembershipOutcome {
  invoices?: Invoice[];
  byMember?: ReadonlyMap<number, Invoice[]>;
}

/** What a member can buy, or gets from the club. Open it with the look `stack`: it has pages of its own. */
export const membershipPurchase: ModalLoader<MembershipInputs, MembershipOutcome> = () =>
  import('./pages/membership-purchase.page').then((m) => m.MembershipPurchasePage);

export interface SectionChoice {
  /** None stands for the whole club. */
  chosen: ContactLabel[];
  excluded: ContactLabel[];
}

/** Which of the club's sections a table shows. Open it with `PaymentCenterService.clubSectionMenu`. */
export const clubSections: ModalLoader<
  { sections: ContactLabel[]; chosen: ContactLabel[]; excluded: ContactLabel[]; canExclude?: boolean },
  SectionChoice
> = () => import('./pages/club-sections.page').then((m) => m.ClubSectionsPage);

/** What can be done with the table of memberships. It stands beside that. */
export const membershipTools: PageLoader<object> = () =>
  import('./pages/membership-tools.page').then((m) => m.MembershipRightPage);

/** The same for reports, and for match fees and tickets. */
export const reportTools: PageLoader<object> = () =>
  import('./pages/report-tools.page').then((m) => m.ReportsRightPage);
export const feeTools: PageLoader<object> = () =>
  import('./pages/fee-tools.page').then((m) => m.MatchFeeTicketsRightPage);

/** What one member owes or has paid, or one order. Closes with true once something was changed. */
export const paymentDetails: ModalLoader<
  { contact: Contact; invoices: Invoice[]; kind: string; contactLabelId?: number },
  boolean
> = () => import('./pages/payment-details.page').then((m) => m.PaymentDetailsComponent);

export type PaymentTool = 'chase' | 'methods' | 'credit' | 'fine';

/** What an administrator can do about a member's payments. */
export const paymentTools: ModalLoader<{ tools: PaymentTool[] }, PaymentTool> = () =>
  import('./pages/payment-tools.page').then((m) => m.PaymentToolsPage);

/** Which passes a list shows. Closes with those that are ticked; none stands for all. */
export const passFilter: ModalLoader<
  { passProducts: Product[]; passProductFilterIds: number[] },
  { selected: number[] }
> = () => import('./pages/pass-filter.page').then((m) => m.PassFilterModalComponent);

/** Ids of kinds of products, or of products, never of both. */
export interface ReportChoice {
  types: number[];
  products: number[];
}

/** To what a report is narrowed. Open it below the button; `choose` hears each change. */
export const reportFilter: ModalLoader<
  {
    types: ProductTypeRecord[];
    products: Product[];
    chosen: ReportChoice;
    choose: (choice: ReportChoice) => void;
  },
  void
> = () => import('./pages/report-filter.page').then((m) => m.ReportFilterPage);

/** What each kind of product brought in, of the invoices of a report. */
export const kindTotals: ModalLoader<
  { totals: KindTotals[]; types: ProductTypeRecord[]; currency: string },
  void
> = () => import('./pages/kind-totals.page').then((m) => m.KindTotalsPage);

/** What a member has to pay of a month, what they object to, and for treasurers how it ends. */
export const autoPayStatementReview: ModalLoader<
  { statement: AutoPayStatement; contact?: Person; fromFailed?: boolean; inModal?: boolean },
  AutoPayStatement
> = () => import('./pages/auto-pay-statement-review.page').then((m) => m.AutoPayStatementReviewComponent);

/** Objects to a monthly payment. Open it with the look `stack`; closes with the statement as it is then. */
export const autoPayDispute: ModalLoader<
  {
    statement: AutoPayStatement;
    currentClub: ClubRecord;
    currentUser: CurrentUser;
    contactLabels?: ContactLabel[];
    clubSeasons?: ClubSeason[];
    targetUserAccountId?: number;
  },
  AutoPayStatement | 'reload'
> = () => import('./pages/auto-pay-dispute.page').then((m) => m.AutoPayDisputeComponent);

export const autoPayDisputesInfo: PageLoader<{ currentPage: 'Disputes' | 'Failed' }> = () =>
  import('./pages/auto-pay-disputes-info.component').then((m) => m.AutoPayDisputesInfoComponent);

/** Another day for a monthly payment. Closes with its last moment. */
export const postponePaymentDate: ModalLoader<{ paymentDue: number }, number> = () =>
  import('./pages/postpone-payment-date.page').then((m) => m.PostponePaymentDateComponent);
