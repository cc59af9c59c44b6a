import { DestroyRef, inject, Injector, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { StoredContactsService } from '@app/contacts/data/stored-contacts.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubAttributesService } from '@app/shared/data/club-attributes.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { ModalService } from '@app/shared/modal.service';
import {
  agreedMonthlyLimit,
  autoPayAccount,
  autoPayLimit,
  isAutoPayable,
  requestedMonthlyLimit,
} from '@common/auto-pay';
import { firstDefinedValue } from '@common/loadable';
import { dependantIdsOf, guardianIdsOf, isDeletedMember, isLive } from '@common/members';
import { DAY_MS } from '@common/time';
import { wait } from '@common/wait';
import type { AddressLabel, Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { UserAttribute } from '@common/wire/sign-up';
import { ModalController } from '@ionic/angular/modal-controller';
import { distinctUntilChanged, filter, firstValueFrom, map, type Observable, race, timer } from 'rxjs';
import { autoPay } from '../accounts.screens';
import { AutoPayStatements } from './auto-pay-statements';

const AUTO_PAY_ATTRIBUTE = 'AUTO_PAY';
const WEEK_MS = 7 * DAY_MS;
const PAUSE_AFTER_MODAL_MS = 1000;
/** The longest wait for the user's record, which the server creates a little after they join. */
const USER_TIMEOUT_MS = 30_000;
/** Pages on which users aren't asked about monthly payments, because they are still joining the club. */
const joiningPages = ['welcome/create', '/registrationForm/membership', '/club/waiting'];

/** Monthly payments: who takes part, how much can be collected, and who still has to agree. */
@Service()
export class AutoPayService extends AutoPayStatements {
  private readonly userActions = inject(UserActionService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubAttributes = inject(ClubAttributesService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);
  private readonly injector = inject(Injector);
  private readonly destroyRef = inject(DestroyRef);
  private readonly account = inject(UserAccountService);
  private readonly attributes = inject(UserAttributesService);

  /**
   * The account that receives the monthly payments, by the club's code. Clubs without monthly payments aren't included.
   */
  private readonly accountsByClub = signal<ReadonlyMap<string, string>>(new Map());
  /** The stored members, on which the monthly limits depend. On a new device, they may load later. */
  private readonly storedContactUpdates = toSignal(inject(StoredContactsService).contacts);
  private readonly userCheck = this.clubs.createClubState<Promise<void>>();
  private readonly isCardShown = this.clubs.createClubState<boolean>();
  private isModalLaunching = false;

  /** Whether the newsfeed asks the user to agree to monthly payments. */
  readonly showNewsfeedCardObs: Observable<boolean> = this.isCardShown.pipe(map(Boolean));

  /** Whether the club has monthly payments and the user has agreed to them. */
  async gotAutoPay(club: ClubRecord): Promise<boolean> {
    const hasClubAutoPay = await this.checkClubAutoPay(club);
    return hasClubAutoPay && this.hasAgreed(club);
  }

  /**
   * Checks whether the club has monthly payments. Call this before `isInvoiceAutoPayAble` or `checkUserAutoPayLimit`.
   */
  async checkClubAutoPay(club: ClubRecord): Promise<boolean> {
    if (!club.club || !club.dravoVoucherId) return false;

    const attribute = await this.findClubAttribute(club);
    const hasAutoPay = !!attribute;
    this.updateAccount(club, attribute?.value);
    if (!this.isCurrentClub(club)) return hasAutoPay;

    // The user is only checked once after they open the club. Later changes call the check themselves.
    const isUserChecked = !!this.userCheck.value;
    if (!hasAutoPay) {
      this.hideCard();
    } else if (!isUserChecked) {
      this.userCheck.next(this.checkUserAutoPay(club));
    }
    return hasAutoPay;
  }

  /** Returns the attribute with the club's account for monthly payments, or undefined if the club has none. */
  private findClubAttribute({ dravoVoucherId }: ClubRecord): Promise<UserAttribute | undefined> {
    const clubAttribute = this.clubAttributes.hasAttribute(AUTO_PAY_ATTRIBUTE).pipe(
      filter((attributes) => attributes !== undefined),
      map((attributes) =>
        attributes.find((attribute) => attribute.dravoVoucherId === dravoVoucherId && attribute.value),
      ),
    );
    return firstValueFrom(clubAttribute, { defaultValue: undefined });
  }

  private updateAccount({ club }: ClubRecord, account: string | undefined): void {
    const isUnchanged = this.accountsByClub().get(club) === account;
    if (isUnchanged) return;

    const accountsByClub = new Map(this.accountsByClub());
    if (account) {
      accountsByClub.set(club, account);
    } else {
      accountsByClub.delete(club);
    }
    this.accountsByClub.set(accountsByClub);
  }

  /** Asks the user to agree to monthly payments if that is necessary, or else to add a missing card or direct debit. */
  private async checkUserAutoPay(club: ClubRecord): Promise<void> {
    const hasAgreed = await this.hasAgreed(club);
    const user = await this.waitForUser();
    if (!user || !this.isCurrentClub(club)) return;

    // The guardians of a child decide about monthly payments.
    const hasGuardians = guardianIdsOf(user, club.addressBookId).length > 0;
    if (hasGuardians) {
      this.hideCard();
      return;
    }

    const children = await this.getChildrenWithAutoPay(user, club);
    const hasChildWithoutAgreement = children.some(
      (child) => !isDeletedMember(child) && needsAgreement(child, user, club),
    );
    const isUserCovered = await this.contactInAutoPaySection(user, club);
    const mustUserAgree = isUserCovered && (!hasAgreed || needsAgreement(user, user, club));
    if (!this.isCurrentClub(club)) return;

    if (mustUserAgree || hasChildWithoutAgreement) {
      await this.showAgreementPrompt(club);
      return;
    }
    this.hideCard();
    if (isUserCovered || children.length) {
      await this.checkUserPayment();
    }
  }

  private waitForUser(): Promise<CurrentUser | undefined> {
    const userWithAddress = this.account.member.pipe(filter((member) => !!member?.address));
    const timeout = timer(USER_TIMEOUT_MS).pipe(map(() => undefined));
    return firstValueFrom(race(userWithAddress, timeout), { defaultValue: undefined });
  }

  /** Shows a card in the newsfeed. It also opens the modal, but only once a week if the user dismisses it. */
  private async showAgreementPrompt(club: ClubRecord): Promise<void> {
    this.isCardShown.next(true);
    const dismissal = await firstDefinedValue(this.userActions.hasAction('dismissAutoPay'));
    const canAskAgain = !dismissal || Date.now() - dismissal.latestDate > WEEK_MS;
    if (canAskAgain) {
      await this.launchModal(club);
    }
  }

  /** Whether the user has agreed to monthly payments. Emits when this is known, and after each change. */
  observeAgreement({ dravoVoucherId }: ClubRecord): Observable<boolean | undefined> {
    const isUserAgreement = (attribute: UserAttribute) =>
      attribute.userAccountId > 0 && attribute.dravoVoucherId === dravoVoucherId;
    return this.attributes.hasAttribute(AUTO_PAY_ATTRIBUTE).pipe(
      map((attributes) => (attributes ? attributes.some(isUserAgreement) : attributes)),
      distinctUntilChanged(),
    );
  }

  /** The club's account that receives the monthly payments, such as "STRIPE:5". */
  getAutoPayAccountKey({ club }: Pick<ClubRecord, 'club'>): string {
    return this.accountsByClub().get(club) ?? '';
  }

  async isAutoPayAccount(handler: string, accountId: number, club: ClubRecord): Promise<boolean> {
    await this.checkClubAutoPay(club);
    const account = autoPayAccount(this.getAutoPayAccountKey(club));
    return account?.handler === handler && account.accountId === accountId;
  }

  /** Whether the monthly payment will include this invoice, so that it doesn't have to be paid now. */
  isInvoiceAutoPayAble(club: ClubRecord, invoice: Invoice, member?: Contact): boolean {
    const monthlyLimit = this.checkUserAutoPayLimit(club, member, invoice.userAccountId);
    const account = autoPayAccount(this.getAutoPayAccountKey(club));
    return isAutoPayable(invoice, club, account, monthlyLimit);
  }

  /**
   * The amount that can be collected for a member each month, in whole units of the currency. It is 0 if nothing can be
   * collected.
   */
  checkUserAutoPayLimit(club: ClubRecord, member?: Contact, userAccountId?: number): number {
    this.storedContactUpdates();
    const target = userAccountId ? this.addressBook.getLoadedContact(userAccountId) : member;
    const account = autoPayAccount(this.getAutoPayAccountKey(club));
    return autoPayLimit(club, account, target, this.getPayer(target));
  }

  /** Whether somebody pays monthly for the member, even if they still have to agree to an amount. */
  isPaidMonthly(member: Contact): boolean {
    this.storedContactUpdates();
    const payer = this.getPayer(member);
    return !!payer?.address.clubData?.autoPay?.paymentMethod;
  }

  private getPayer(member?: Contact): Contact | undefined {
    const payerId = member?.address.autoPayerId;
    // Most members have no payer, and a search for a missing member would go through the whole club.
    if (!payerId) return undefined;

    const paysThemselves = payerId === member.userAccountId;
    return paysThemselves ? member : this.addressBook.getLoadedContact(payerId);
  }

  /**
   * Whether a member is in a section with monthly payments. If the club hasn't chosen any sections, all members are.
   */
  async contactInAutoPaySection(
    { addressLabels }: { addressLabels?: AddressLabel[] },
    { clientSettings }: ClubRecord,
  ): Promise<boolean> {
    const sectionIds = clientSettings?.autoPaySections ?? [];
    if (!sectionIds.length) return true;

    const teamsById = await this.labels.allContactLabelsAsMap();
    const coveredIds = new Set(sectionIds.flatMap((id) => this.labels.allSeasonMatchingContactLabelsIds(id)));
    const currentMemberships = (addressLabels ?? []).filter(isLive);
    return currentMemberships.some(({ contactLabelId }) => {
      const team = teamsById.get(contactLabelId);
      const isInCoveredSection =
        !!team && isLive(team) && coveredIds.has(team.parentSectionContactLabelId ?? 0);
      return coveredIds.has(contactLabelId) || isInCoveredSection;
    });
  }

  /** Asks the user to agree to monthly payments, after all other modals have been closed. */
  async launchModal(club: ClubRecord): Promise<void> {
    if (this.isModalLaunching) return;

    this.isModalLaunching = true;
    try {
      await this.waitUntilModalsAreClosed();
      const isJoiningClub = joiningPages.some((page) => location.href.includes(page));
      const mustStillAgree = this.isCurrentClub(club) && !!this.isCardShown.value;
      if (mustStillAgree && !isJoiningClub) {
        await this.askToAgree(club);
      }
    } finally {
      this.isModalLaunching = false;
    }
  }

  private async waitUntilModalsAreClosed(): Promise<void> {
    let topModal = await this.modalController.getTop();
    while (topModal) {
      await topModal.onDidDismiss();
      await this.delay(PAUSE_AFTER_MODAL_MS);
      topModal = await this.modalController.getTop();
    }
  }

  private async askToAgree(club: ClubRecord): Promise<void> {
    const targetUser = await firstDefinedValue(this.addressBook.getCurrentUserAddressLabels());
    const children = await this.getChildrenWithAutoPay(targetUser, club);
    const inputs = {
      currentClub: club,
      autoPayAccount: this.getAutoPayAccountKey(club),
      targetUser,
      children: children.map(({ userAccountId }) => userAccountId),
    };
    const hasAgreed = await this.modals.open(autoPay, inputs, { backdropDismiss: false });
    if (hasAgreed) {
      this.hideCard();
      await this.checkUserPayment();
    } else {
      this.userActions.record('dismissAutoPay');
    }
  }

  /** Lets an administrator change a member's monthly limit and payer. */
  async editAutoPay(club: ClubRecord, member: Contact): Promise<void> {
    const inputs = {
      currentClub: club,
      autoPayAccount: this.getAutoPayAccountKey(club),
      targetUser: member,
      targetContact: member,
    };
    await this.modals.open(autoPay, inputs, { backdropDismiss: false });
  }

  /** Checks whether the user has a card or direct debit for the monthly payment. */
  async checkUserPayment(): Promise<void> {
    const club = this.clubs.getCurrentClub();
    // Imported only when it is needed, because that file imports this one.
    const { AutoPayPaymentService } = await import('./auto-pay-payment.service');
    if (this.destroyRef.destroyed) return;

    const autoPayPayment = this.injector.get(AutoPayPaymentService);
    await autoPayPayment.checkPaymentMethod(club, this.getAutoPayAccountKey(club));
  }

  delay(milliseconds: number): Promise<void> {
    return wait(milliseconds);
  }

  private hasAgreed(club: ClubRecord): Promise<boolean> {
    return firstDefinedValue(this.observeAgreement(club));
  }

  /** The user's children who are in a section with monthly payments. */
  private async getChildrenWithAutoPay(
    user: Pick<CurrentUser, 'dependants'>,
    club: ClubRecord,
  ): Promise<Contact[]> {
    const childIds = dependantIdsOf(user, club.addressBookId).sort((first, second) => first - second);
    const loadedChildren = await Promise.all(childIds.map((id) => this.addressBook.getMissingContact(id)));
    const children = loadedChildren.flat();
    const areCovered = await Promise.all(children.map((child) => this.contactInAutoPaySection(child, club)));
    return children.filter((_, index) => areCovered[index]);
  }

  private hideCard(): void {
    this.isCardShown.next(false);
  }

  private isCurrentClub({ club }: ClubRecord): boolean {
    return this.clubs.getCurrentClub().club === club;
  }
}

/** Whether the member has no payer yet, or the user pays for them without having agreed to the current limit. */
function needsAgreement(
  member: Pick<CurrentUser, 'address'>,
  { userAccountId }: CurrentUser,
  club: ClubRecord,
): boolean {
  const payerId = member.address?.autoPayerId;
  if (!payerId) return true;

  const isPaidByUser = payerId === userAccountId;
  return isPaidByUser && requestedMonthlyLimit(club, member) > agreedMonthlyLimit(club, member);
}
