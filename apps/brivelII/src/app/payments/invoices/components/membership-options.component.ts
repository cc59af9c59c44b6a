import {
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  input,
  output,
  signal,
  untracked,
} from '@angular/core';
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
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly groups = inject(ProductGroupService);
  private readonly membershipsNeeded = inject(MembershipsNeededService);
  private readonly navigation = inject(NavController);
  private readonly paymentUtils = inject(PaymentUtilsService);

  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input.required<ContactLabel[]>();
  /**
   * Whether the list of payments above this component already shows an error. Its button also loads the memberships
   * again.
   */
  readonly isErrorShownAbove = input<boolean>();

  /** Emits how many people still need a membership. */
  readonly hasMembershipsDue = output<number>();
  readonly hasPaidMembershipInvoices = output<boolean>();

  /** Whether the memberships couldn't be loaded. */
  protected readonly hasFailed = signal(false);
  protected readonly peopleNeedingMembership = signal<PersonNeedingMembership[]>([]);
  private readonly seasonProductGroups = signal<ProductGroup[]>([]);
  protected readonly passesToPromote = signal<Product[]>([]);
  protected readonly productGroupPassesToPromote = signal<ProductGroup[]>([]);
  private readonly allPassesToPromote = computed(() => {
    const groupLinks = this.productGroupPassesToPromote().flatMap(({ linkedProducts }) => linkedProducts);
    const groupPasses = groupLinks.flatMap(({ product }) => product ?? []);
    return [...this.passesToPromote(), ...groupPasses];
  });
  private readonly memberUpdates = toSignal(this.addressBook.viewAddressBook);
  /** The user and their children. The memberships are only loaded again if one of these people has changed. */
  private readonly family = computed(
    () => {
      const { userAccountId, dependants } = this.currentUser();
      this.memberUpdates();
      const memberIds = [userAccountId, ...relativeIds(dependants, this.currentClub().addressBookId)];
      return memberIds.map((id) => this.addressBook.getContactSync(id)).filter((member) => !!member);
    },
    { equal: areMembersUnchanged },
  );
  private loadCount = 0;

  constructor() {
    effect(() => {
      const family = this.family();
      // Reading the day loads the memberships again at midnight, because a new season may begin then.
      this.dates.startOfToday();
      const { club } = this.currentClub();
      if (club && family.length) {
        untracked(() => void this.refresh());
      }
    });
    effect(() => {
      if (this.isErrorShownAbove() || !untracked(this.hasFailed)) return;
      this.hasFailed.set(false);
      untracked(() => void this.refresh());
    });
    // Loads the memberships again when the user has ordered one on another page, or when the club begins a new season.
    merge(inject(ClubInvoicesService).invoiceChanges, this.products.productChanges)
      .pipe(debounceTime(RELOAD_DELAY_MS), takeUntilDestroyed())
      .subscribe(() => void this.refresh());
  }

  /** Loads the memberships and passes again. */
  async refresh(): Promise<void> {
    this.loadCount++;
    const loadNumber = this.loadCount;
    const { club } = this.currentClub();
    const [neededMemberships] = await Promise.all([
      this.membershipsNeeded.getMembershipsNeeded(this.family()),
      this.loadPasses(loadNumber),
    ]);
    const isOutdated = loadNumber !== this.loadCount || club !== this.currentClub().club;
    if (isOutdated || this.destroyRef.destroyed) return;

    this.hasFailed.set(!neededMemberships);
    if (!neededMemberships) return;

    const { people, hasMembership } = neededMemberships;
    this.peopleNeedingMembership.set(people);
    this.hasPaidMembershipInvoices.emit(hasMembership);
    this.hasMembershipsDue.emit(people.length);
  }

  protected async showMembershipProductList(
    userAccountId: number,
    person?: PersonNeedingMembership,
    group?: ProductGroup,
  ): Promise<void> {
    const listPath = `${this.getPathPrefix()}payments/membership/${userAccountId}`;
    const products = person?.productsRequired ?? [];
    const onlyProduct = products.length === 1 ? products[0] : undefined;
    if (onlyProduct) {
      await this.navigation.navigateForward(`${listPath}/${onlyProduct.stripeProductId}`);
      return;
    }
    this.products.personNeedingProduct.next(this.getPersonNeedingProduct(person, group));
    await this.navigation.navigateForward(listPath);
  }

  protected async openPass({ stripeProductId }: Product): Promise<void> {
    await this.navigation.navigateForward(`${this.getPathPrefix()}payments/pass/${stripeProductId}`);
  }

  /** Returns the product group that contains all memberships that the person can choose from, if there is one. */
  protected findGroupWithAllOptions(person: PersonNeedingMembership): ProductGroup | undefined {
    const options = person.productsRequired ?? [];
    const { matchedGroups, newProductList: optionsWithoutGroup } = removeMatchingProducts(
      this.seasonProductGroups(),
      options,
      { trim: true },
    );
    const areAllInOneGroup = matchedGroups.length === 1 && !optionsWithoutGroup.length;
    return areAllInOneGroup ? matchedGroups[0] : undefined;
  }

  protected getPictureUrl(media: ClubMedia | null | undefined): string | undefined {
    const hasPicture = !!media && media.totalStorageSize > 0;
    return hasPicture ? getProductPictureUrl([media]) : undefined;
  }

  /** Whether the list names the person who needs the membership. The name is left out if only the user needs one. */
  protected isNameShown(person: PersonNeedingMembership): boolean {
    const isUser = person.id === this.currentUser().userAccountId;
    return !isUser || this.peopleNeedingMembership().length > 1;
  }

  /** Returns the person who needs a membership, or the user if they want to buy a pass of the group. */
  private getPersonNeedingProduct(person?: PersonNeedingMembership, group?: ProductGroup) {
    if (person) {
      const { id, contact, productsRequired } = person;
      return productsRequired ? { id, contact, productsRequired } : undefined;
    }
    return group ? this.getBuyerOfPass(group) : undefined;
  }

  private getBuyerOfPass(group: ProductGroup) {
    const [user] = this.family();
    if (!user) return undefined;

    const groupProductIds = new Set(group.linkedProducts.map(({ stripeProductId }) => stripeProductId));
    const groupPasses = this.allPassesToPromote().filter((pass) => groupProductIds.has(pass.stripeProductId));
    return { id: user.userAccountId, contact: user, productsRequired: groupPasses };
  }

  private async loadPasses(loadNumber: number): Promise<void> {
    const [user] = this.family();
    if (!user) return;

    const season = await this.products.getCurrentClubSeason();
    if (!season) return;

    const [products, groupsReply] = await Promise.all([
      this.paymentUtils.getProductsToDisplay(user, 'membershipOptions'),
      this.groups.getClubProductGroups(season.clubSeasonId),
    ]);
    const isOutdated = loadNumber !== this.loadCount;
    if (isOutdated) return;

    this.seasonProductGroups.set(groupsReply ? groupsReply.productGroups : []);
    const passes = products.filter(
      (product) => product.stripeProductTypeId === ProductType.Pass && isOnSale(product),
    );
    const { matchedGroups, newProductList: passesWithoutGroup } = removeMatchingProducts(
      this.seasonProductGroups(),
      passes,
      { trim: true, onlyPasses: true },
    );
    this.passesToPromote.set(passesWithoutGroup);
    this.productGroupPassesToPromote.set(matchedGroups);
  }

  /** People who have just joined a club pay before they enter the app, on pages whose URLs don't begin with `/app`. */
  private getPathPrefix(): string {
    return this.account.justRegistered ? '/' : '/app/';
  }
}

/** Several changes within this time only cause one reload. */
const RELOAD_DELAY_MS = 300;

/** Whether both lists contain the same members, and none of them has been edited. */
function areMembersUnchanged(previousMembers: Contact[], currentMembers: Contact[]): boolean {
  const isUnchanged = (previous: Contact, index: number) => {
    const current = currentMembers[index];
    const isSamePerson = previous.userAccountId === current?.userAccountId;
    return isSamePerson && previous.lastEditedTimestamp === current?.lastEditedTimestamp;
  };
  return previousMembers.length === currentMembers.length && previousMembers.every(isUnchanged);
}
