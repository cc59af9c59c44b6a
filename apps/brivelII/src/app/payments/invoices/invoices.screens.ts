import type { Modal, StackPage } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { Refused } from './data/refusals';

// What other areas may open here.

export const membershipCards = undefined as
  Modal<{ currentClub: ClubRecord; currentUser: CurrentUser }, void> | undefined;

/** A page of the quick links: the teams for which something is to be done. */
export const teamChooser = undefined as
  | StackPage<{
      userTeams: ContactLabel[];
      currentUser: CurrentUser;
      currentClub: ClubRecord;
      showBack: boolean;
      fromQuickLinks: boolean;
      navId: string;
      showSearch: boolean;
      purpose: 'matchReport';
    }>
  | undefined;

/** Which of the club's products an event sells. Closes with their ids; several only of tickets and passes. */
export const chooseProduct: Modal<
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
export const donationFine: Modal<FreeAmountInputs, FreeAmountResult> = () =>
  import('./pages/donation-fine.page').then((m) => m.DonationFineModalComponent);

/** Says why something can't be done, and what can. Open it with `QuickLinksService.noAccess`. */
export const sorryPage: Modal<{ refused: Refused }, void> = () =>
  import('./pages/sorry.page').then((m) => m.SorryPageComponent);
