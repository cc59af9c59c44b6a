import { Component, computed, effect, inject, input, output, signal, untracked } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isOnSale } from '@common/invoices';
import { relativeIds } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubMedia } from '@common/wire/media';
import type { Product, ProductGroup } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime, merge } from 'rxjs';
import { ClubProductsService } from '../../products/data/club-products.service';
import { removeMatchingProducts } from '../../products/data/folded-products';
import { ProductGroupService } from '../../products/data/product-group.service';
import { getProductPictureUrl } from '../../products/data/product-picture';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { MembershipsNeededService, type PersonNeedingMembership } from '../data/memberships-needed.service';
import { PaymentUtilsService } from '../data/payment-utils.service';

/** The memberships that a member and their children still need, and the passes that they can buy. */
@Component({
  selector: 'app-memberships',
  imports: [ionic, DependantInEventComponent, MoneyPipe, NotLoadedComponent, TranslatePipe],
  templateUrl: './membership-options.component.html',
  styles: `
    :host,
    section {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }
    :host {
      gap: var(--space-5);
    }
    img {
      inline-size: 44px;
      block-size: 44px;
      border-radius: var(--radius-control);
      object-fit: cover;
    }
    ion-label {
      white-space: normal;
    }
  `,
})
export class MembershipOptionsComponent {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cps = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly groups = inject(ProductGroupService);
  private readonly memberships = inject(MembershipsNeededService);
  private readonly navigation = inject(NavController);
  private readonly payments = inject(PaymentUtilsService);

  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input.required<ContactLabel[]>();
  /** Whether the list above already shows an error, with a button that loads both lists again. */
  readonly isToldAbove = input<boolean>();

  /** Emits how many people still need a membership. */
  readonly hasMembershipsDue = output<number>();
  readonly hasPaidMembershipInvoices = output<boolean>();

  /** Whether the memberships couldn't be loaded. */
  protected readonly hasFailed = signal(false);
  protected readonly peopleNeedingMembership = signal<PersonNeedingMembership[]>([]);
  private readonly groupsOfSeason = signal<ProductGroup[]>([]);
  protected readonly passesToPromote = signal<Product[]>([]);
  protected readonly productGroupPassesToPromote = signal<ProductGroup[]>([]);
  private readonly passes = computed(() => [
    ...this.passesToPromote(),
    ...this.productGroupPassesToPromote().flatMap(({ linkedProducts }) =>
      linkedProducts.flatMap(({ product }) => product ?? []),
    ),
  ]);
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /** The user and their children. Only changes of these people or their teams load the memberships again. */
  private readonly family = computed(
    () => {
      const { userAccountId, dependants } = this.currentUser();
      this.members();
      const ids = [userAccountId, ...relativeIds(dependants, this.currentClub().addressBookId)];
      return ids.map((id) => this.addressBook.getContactSync(id)).filter((contact) => !!contact);
    },
    {
      equal: (one, other) =>
        one.length === other.length && one.every((contact, at) => isSame(contact, other[at])),
    },
  );
  private looks = 0;

  constructor() {
    effect(() => {
      const family = this.family();
      // The season may have ended at midnight.
      this.dates.startOfToday();
      const { club } = this.currentClub();
      if (club && family.length) {
        untracked(() => void this.refresh());
      }
    });
    effect(() => {
      if (this.isToldAbove() || !untracked(this.hasFailed)) return;
      this.hasFailed.set(false);
      untracked(() => void this.refresh());
    });
    // The needed memberships change when the user orders one on another page, even if it isn't paid yet, and when the
    // club begins a new season.
    merge(inject(ClubInvoicesService).invoiceChanges, this.cps.productChanges)
      .pipe(debounceTime(SETTLED), takeUntilDestroyed())
      .subscribe(() => void this.refresh());
  }

  /** Loads the memberships and passes again. */
  async refresh(): Promise<void> {
    const look = ++this.looks;
    const { club } = this.currentClub();
    const [needed] = await Promise.all([
      this.memberships.getMembershipsNeeded(this.family()),
      this.findPasses(look),
    ]);
    if (look !== this.looks || club !== this.currentClub().club) return;

    this.hasFailed.set(!needed);
    if (!needed) return;

    this.peopleNeedingMembership.set(needed.people);
    this.hasPaidMembershipInvoices.emit(needed.hasMembership);
    this.hasMembershipsDue.emit(needed.people.length);
  }

  protected async showMembershipProductList(
    userAccountId: number,
    person?: PersonNeedingMembership,
    group?: ProductGroup,
  ): Promise<void> {
    const [only, ...others] = person?.productsRequired ?? [];
    const way = `${this.start()}payments/membership/${userAccountId}`;
    if (only && !others.length) {
      await this.navigation.navigateForward(`${way}/${only.stripeProductId}`);
      return;
    }
    this.cps.personNeedingProduct.next(this.needOf(person, group));
    await this.navigation.navigateForward(way);
  }

  protected async openPass({ stripeProductId }: Product): Promise<void> {
    await this.navigation.navigateForward(`${this.start()}payments/pass/${stripeProductId}`);
  }

  /** The group that contains all of the person's options, if there is one. */
  protected groupOf({ productsRequired = [] }: PersonNeedingMembership): ProductGroup | undefined {
    const folded = removeMatchingProducts(this.groupsOfSeason(), productsRequired, { trim: true });
    return folded.matchedGroups.length === 1 && !folded.newProductList.length
      ? folded.matchedGroups[0]
      : undefined;
  }

  protected picture(media: ClubMedia | null | undefined): string | undefined {
    return media && media.totalStorageSize > 0 ? getProductPictureUrl([media]) : undefined;
  }

  /** Shows for whom a membership is, unless it can only be for the user. */
  protected showsName({ id }: PersonNeedingMembership): boolean {
    return this.peopleNeedingMembership().length > 1 || id !== this.currentUser().userAccountId;
  }

  private needOf(person?: PersonNeedingMembership, group?: ProductGroup) {
    if (person) {
      const { id, contact, productsRequired } = person;
      return productsRequired ? { id, contact, productsRequired } : undefined;
    }

    const contact = group && this.family()[0];
    if (!contact) return undefined;

    const ids = new Set(group.linkedProducts.map(({ stripeProductId }) => stripeProductId));
    const productsRequired = this.passes().filter(({ stripeProductId }) => ids.has(stripeProductId));
    return { id: contact.userAccountId, contact, productsRequired };
  }

  private async findPasses(look: number): Promise<void> {
    const [self] = this.family();
    const season = self && (await this.cps.getCurrentClubSeason());
    if (!season) return;

    const [products, answer] = await Promise.all([
      this.payments.getProductsToDisplay(self, 'membershipOptions'),
      this.groups.getClubProductGroups(season.clubSeasonId),
    ]);
    if (look !== this.looks) return;

    this.groupsOfSeason.set((answer && answer.productGroups) || []);
    const passes = products.filter(
      (product) => product.stripeProductTypeId === ProductType.Pass && isOnSale(product),
    );
    const folded = removeMatchingProducts(this.groupsOfSeason(), passes, {
      trim: true,
      onlyPasses: true,
    });
    this.passesToPromote.set(folded.newProductList);
    this.productGroupPassesToPromote.set(folded.matchedGroups);
  }

  /** Somebody who has just joined pays outside the tabs. */
  private start(): string {
    return this.account.justRegistered ? '/' : '/app/';
  }
}

/** Several changes within this time cause only one reload. */
const SETTLED = 300;

const isSame = (one: Contact, other?: Contact) =>
  one.userAccountId === other?.userAccountId && one.lastEditedTimestamp === other.lastEditedTimestamp;
