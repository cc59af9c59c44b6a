import type { Modal, StackPage } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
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
  { products: Product[]; productTypeId: number; event: EventFixture },
  { selectedProductIds: number[] }
> = () => import('./pages/choose-product.page').then((m) => m.ChooseProductComponent);

/** Fines a member, or one of several. */
export const fineForm = undefined as
  | Modal<{ products: Product[]; eventUser?: Contact; memberList?: Contact[]; event?: EventFixture }, void>
  | undefined;

/** Says why something can't be done, and what can. Open it with `QuickLinksService.noAccess`. */
export const sorryPage: Modal<{ refused: Refused }, void> = () =>
  import('./pages/sorry.page').then((m) => m.SorryPageComponent);
