import type { Signal } from '@angular/core';
import type { Person } from '@app/shared/data/person';
import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product, ProductGroup, ProductTypeRecord } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { PaymentReviewRow } from './data/event-review';
import type { ManualPaymentMethod } from './data/invoice-options.service';
import type { MembershipOption } from './data/membership-options';
import type { EventPurpose, FeeKind } from './data/quick-entries';
import type { RefusalDetails } from './data/refusals';
import type { ProductTypeTotals } from './data/report-rows';

// The modals and pages that other areas can open.

export const membershipCards: ModalLoader<{ currentClub: ClubRecord; currentUser: CurrentUser }, void> = () =>
  import('./pages/membership-cards.page').then((m) => m.MembershipCardsComponent);

/** The shortcuts for charging members. Open it with `QuickLinksService.openQuickLinks`. */
export const paymentRequest: ModalLoader<{ productTarget?: ProductType; feeToCharge?: FeeKind }, void> = () =>
  import('./pages/payment-request.page').then((m) => m.PaymentRequestComponent);

// The following pages open within the shortcuts.

/** Lets the user choose a team for a certain purpose, such as a fine. */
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

/** Lets the user choose one of the team's events. */
export const eventSelector: PageLoader<{ myTeam: ContactLabel; purpose: EventPurpose }> = () =>
  import('@app/events/pages/event-selector.page').then((m) => m.EventSelectorComponent);

export const allocateFine: PageLoader<object> = () =>
  import('./pages/allocate-fine.page').then((m) => m.AllocateFineComponent);

/** Sells merchandise or donations, depending on the type of product. */
export const sellProducts: PageLoader<{ productTypeId: ProductType; noBack?: boolean }> = () =>
  import('./pages/sell-products.page').then((m) => m.SellMerchandiseComponent);

/**
 * Chooses the products that an event sells. Closes with their ids. Several are only possible for tickets and passes.
 */
export const chooseProduct: ModalLoader<
  { products: Product[]; productTypeId: number; event: Partial<EventFixture> },
  { selectedProductIds: number[] }
> = () => import('./pages/choose-product.page').then((m) => m.ChooseProductComponent);

export interface FreeAmountInputs {
  /** Whether this is a donation. Otherwise, it is a fine. */
  forDonations?: boolean;
  products?: Product[];
  /** The product that is selected at first, with its price. */
  selectedProduct?: Product;
  /** The member who is fined. */
  eventUser?: Contact;
  /** The members to choose from. */
  memberList?: Contact[];
  event?: EventFixture;
  /** The ids of the guests at the event. They can only be fined at a match, and only at the club's own price. */
  guests?: ReadonlySet<number>;
  /** Returns an entry for the basket instead of creating an invoice. */
  createTempInvoice?: boolean;
  /** The existing entry of the basket, to edit it. */
  tempInvoice?: BasketEntry;
  fromNewsfeed?: boolean;
}

export interface BasketEntry {
  name: string;
  amount: number;
  message: string;
}

/** The invoices of a donation, an entry for the basket, or the wish to remove that entry. */
export type FreeAmountResult = { stripeInvoices: Invoice[] } | BasketEntry | { remove: true };

/** Fines a member, or makes a donation to the club. */
export const donationFine: ModalLoader<FreeAmountInputs, FreeAmountResult> = () =>
  import('./pages/donation-fine.page').then((m) => m.DonationFineModalComponent);

/**
 * Explains why something isn't possible, and what the user can do instead. Open it with `QuickLinksService.noAccess`.
 */
export const sorryPage: ModalLoader<{ refused: RefusalDetails }, 'product'> = () =>
  import('./pages/sorry.page').then((m) => m.SorryPageComponent);

/** Shows the payments for an event. Within other pages, the back button returns to them. */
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

/** Shows who has a ticket in each team of an event. */
export const ticketsByTeamScreen: ModalLoader<
  { event: EventFixture; invited: EventUser[]; rows: PaymentReviewRow[] },
  void
> = () => import('@app/events/pages/tickets-by-team.page').then((m) => m.TicketsByTeamPage);

/** Shows an invoice to read and print. Open it with the class "invoice-modal". */
export const invoiceDetail: ModalLoader<{ invoice: Invoice; currentClub: ClubRecord }, void> = () =>
  import('./pages/invoice-detail.page').then((m) => m.InvoiceDetailComponent);

/** A credit for an invoice: a new amount, or the money from a paid invoice with the given id. */
export interface Credit {
  stripeInvoiceId?: number;
  amount?: number;
  clubIncome?: number;
  notes: string;
  /** The member who gets a new credit. */
  contact?: Contact;
}

export interface CreditInputs {
  /** The invoice that gets the credit. Without it, the credit reduces the member's next monthly payment. */
  invoice?: Invoice;
  user?: Contact;
  currentUser: CurrentUser;
  event?: EventFixture;
  fromAdmin?: boolean;
  /** A text with the current amount due. */
  amountDueText?: Signal<string>;
  save: Save<Credit>;
}

/** Sends the values of the form, and returns whether they were saved. The form stays open until then. */
export type Save<Typed> = (typed: Typed) => Promise<boolean>;

/** Gives a credit. Open it with `InvoiceOptionsService.applyCreditNote`. */
export const creditNote: ModalLoader<CreditInputs, Credit> = () =>
  import('./pages/credit-note.page').then((m) => m.CreditNoteModalComponent);

/** The new amounts of an invoice, formatted like "12.50". */
export interface ChangedAmounts {
  cardCost: string;
  cashCost: string;
  notes: string;
}

/** Changes the amounts of an invoice. Open it with `InvoiceOptionsService.editInvoice`. */
export const editInvoiceAmounts: ModalLoader<
  {
    header: string;
    amountDueText: Signal<string>;
    invoice: Invoice;
    currentInvoice: Signal<Invoice>;
    save: Save<ChangedAmounts>;
  },
  ChangedAmounts
> = () => import('./pages/edit-invoice.page').then((m) => m.EditInvoiceModalComponent);

/**
 * Records instalments as paid. `save` returns the updated invoices. Open it with
 * `InvoiceOptionsService.paidCashOrBACSMultiple`.
 */
export const markInstalmentsPaid: ModalLoader<
  {
    header: string;
    message: string;
    invoices: Invoice[];
    kind: ManualPaymentMethod;
    save: (invoicesPaid: Invoice[]) => Promise<Invoice[]>;
  },
  void
> = () => import('./pages/mark-instalments-paid.page').then((m) => m.MarkInstalmentsPaidModalComponent);

/** Lets a buyer choose the teams to join. Closes with the product and its `selectedContactLabelIds`. */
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
  /** The id of the price whose teams are being chosen. */
  detail?: number | string;
  /** Whether a treasurer assigns the product to the member, who pays later. */
  adminView?: boolean;
  /** The member's unpaid invoices, which the new product replaces. */
  invoices?: Invoice[];
  onlyShowProductTypeId?: ProductType;
  /** Called with the result, instead of closing the modal. */
  callBack?: (outcome: MembershipOutcome) => void;
  clubSeason?: ClubSeason;
  /**
   * Assigns the product to all selected members of a table. They are stored in `ClubProductsService.setSelectedUsers`.
   */
  multiSelect?: boolean;
  previewFromProducts?: boolean;
  productGroup?: ProductGroup;
}

/** The new invoices, either of one member or of several by their id. */
export interface MembershipOutcome {
  invoices?: Invoice[];
  byMember?: ReadonlyMap<number, Invoice[]>;
}

/**
 * Lets a member buy a membership or a pass, or lets a treasurer assign it. Open it with `hasPageStack: true`, because it has
 * several pages.
 */
export const membershipPurchase: ModalLoader<MembershipInputs, MembershipOutcome> = () =>
  import('./pages/membership-purchase.page').then((m) => m.MembershipPurchasePage);

export interface SectionChoice {
  /** The sections to show. An empty list stands for the whole club. */
  chosen: ContactLabel[];
  excluded: ContactLabel[];
}

/** Chooses the sections that a table shows. Open it with `PaymentCenterService.clubSectionMenu`. */
export const clubSections: ModalLoader<
  { sections: ContactLabel[]; chosen: ContactLabel[]; excluded: ContactLabel[]; canExclude?: boolean },
  SectionChoice
> = () => import('./pages/club-sections.page').then((m) => m.ClubSectionsPage);

/** The tools beside the table of memberships. */
export const membershipTools: PageLoader<object> = () =>
  import('./pages/membership-tools.page').then((m) => m.MembershipRightPage);

/** The tools beside the reports, and beside the list of match fees and tickets. */
export const reportTools: PageLoader<object> = () =>
  import('./pages/report-tools.page').then((m) => m.ReportsRightPage);
export const feeTools: PageLoader<object> = () =>
  import('./pages/fee-tools.page').then((m) => m.MatchFeeTicketsRightPage);

/** Shows the payments of a member, or an order. Closes with true if something has changed. */
export const paymentDetails: ModalLoader<
  { contact: Contact; invoices: Invoice[]; kind: string; contactLabelId?: number },
  boolean
> = () => import('./pages/payment-details.page').then((m) => m.PaymentDetailsComponent);

export type PaymentTool = 'chase' | 'methods' | 'credit' | 'fine';

/** What administrators can do with a member's payments. */
export const paymentTools: ModalLoader<{ tools: PaymentTool[] }, PaymentTool> = () =>
  import('./pages/payment-tools.page').then((m) => m.PaymentToolsPage);

/** Chooses the passes that a list shows. Closes with the selected ids. An empty list stands for all passes. */
export const passFilter: ModalLoader<
  { passProducts: Product[]; passProductFilterIds: number[] },
  { selected: number[] }
> = () => import('./pages/pass-filter.page').then((m) => m.PassFilterModalComponent);

/** The filter of a report: the ids of either products or types of products. */
export interface ReportChoice {
  types: number[];
  products: number[];
}

/** Filters a report. Open it as a popover at the button. `applyChoice` is called after each change. */
export const reportFilter: ModalLoader<
  {
    types: ProductTypeRecord[];
    products: Product[];
    initialChoice: ReportChoice;
    applyChoice: (choice: ReportChoice) => void;
  },
  void
> = () => import('./pages/report-filter.page').then((m) => m.ReportFilterPage);

/** Shows the income of a report by type of product. */
export const kindTotals: ModalLoader<
  { totals: ProductTypeTotals[]; types: ProductTypeRecord[]; currency: string },
  void
> = () => import('./pages/kind-totals.page').then((m) => m.KindTotalsPage);

/** Shows a monthly statement and its dispute. Treasurers can resolve the dispute here. */
export const autoPayStatementReview: ModalLoader<
  { statement: AutoPayStatement; contact?: Person; fromFailed?: boolean; inModal?: boolean },
  AutoPayStatement
> = () => import('./pages/auto-pay-statement-review.page').then((m) => m.AutoPayStatementReviewComponent);

/** Disputes a monthly statement. Open it with `hasPageStack: true`. Closes with the updated statement. */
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

/** Chooses another date for a monthly payment. Closes with the end of that day. */
export const postponePaymentDate: ModalLoader<{ paymentDue: number }, number> = () =>
  import('./pages/postpone-payment-date.page').then((m) => m.PostponePaymentDateComponent);
