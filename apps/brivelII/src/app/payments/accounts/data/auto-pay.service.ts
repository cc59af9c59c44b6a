import { DestroyRef, inject, Injectable, Injector, signal } from '@angular/core';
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
/** The longest wait for the user's record, which the server creates a little after they join. */
const USER_TIMEOUT_MS = 30_000;
/** Pages on which users aren't asked about monthly payments, because they are still joining the club. */
const joiningPages = ['welcome/create', '/registrationForm/membership', '/club/waiting'];

/** Monthly payments: who takes part, how much can be collected, and who still has to agree. */
@Injectable({ providedIn: 'root' })
export class AutoPayService extends AutoPayStatements {
  private readonly userActions = inject(UserActionService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubAttributes = inject(ClubAttributesService);
  private readonly cls = inject(ContactLabelService);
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
  private readonly storedContacts = toSignal(inject(StoredContactsService).contacts);
  private readonly userCheck = this.clubs.createClubState<Promise<void>>();
  private readonly isCardShown = this.clubs.createClubState<boolean>();
  private isModalLaunching = false;

  /** Whether the newsfeed asks the user to agree to monthly payments. */
  readonly showNewsfeedCardObs: Observable<boolean> = this.isCardShown.pipe(map(Boolean));

  /** Whether the club has monthly payments and the user has agreed to them. */
  async gotAutoPay(club: ClubRecord): Promise<boolean> {
    return (await this.checkClubAutoPay(club)) && this.hasAgreed(club);
  }

  /**
   * Checks whether the club has monthly payments. Call this before `isInvoiceAutoPayAble` or `checkUserAutoPayLimit`.
   */
  async checkClubAutoPay(club: ClubRecord): Promise<boolean> {
    if (!club.club || !club.dravoVoucherId) return false;

    const rows = await firstValueFrom(
      this.clubAttributes.hasAttribute(AUTO_PAY_ATTRIBUTE).pipe(filter((known) => known !== undefined)),
      { defaultValue: false as const },
    );
    const row = rows && rows.find((one) => one.dravoVoucherId === club.dravoVoucherId && one.value);
    if (this.accountsByClub().get(club.club) !== (row ? row.value : undefined)) {
      const accounts = new Map(this.accountsByClub());
      if (row) {
        accounts.set(club.club, row.value);
      } else {
        accounts.delete(club.club);
      }
      this.accountsByClub.set(accounts);
    }
    if (!this.isCurrentClub(club)) return !!row;

    if (!row) {
      this.hideCard();
    }
    // The user is only checked once after they open the club. Later changes call the check themselves.
    else if (!this.userCheck.value) {
      this.userCheck.next(this.checkUserAutoPay(club));
    }
    return !!row;
  }

  /** Whether the user has agreed to monthly payments. Emits when this is known, and after each change. */
  observeAgreement({ dravoVoucherId }: ClubRecord): Observable<boolean | undefined> {
    const isMeant = (row: UserAttribute) => row.userAccountId > 0 && row.dravoVoucherId === dravoVoucherId;
    return this.attributes.hasAttribute(AUTO_PAY_ATTRIBUTE).pipe(
      map((rows) => rows && rows.some(isMeant)),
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
    const limit = this.checkUserAutoPayLimit(club, member, invoice.userAccountId);
    return isAutoPayable(invoice, club, autoPayAccount(this.getAutoPayAccountKey(club)), limit);
  }

  /**
   * The amount that can be collected for a member each month, in whole units of the currency. It is 0 if nothing can be
   * collected.
   */
  checkUserAutoPayLimit(club: ClubRecord, member?: Contact, userAccountId?: number): number {
    this.storedContacts();
    const target = userAccountId ? this.addressBook.getContactSync(userAccountId, true) : member;
    return autoPayLimit(club, autoPayAccount(this.getAutoPayAccountKey(club)), target, this.getPayer(target));
  }

  /** Whether somebody pays monthly for the member, even if they still have to agree to an amount. */
  isPaidMonthly(member: Contact): boolean {
    this.storedContacts();
    return !!this.getPayer(member)?.address.clubData?.autoPay?.paymentMethod;
  }

  private getPayer(member?: Contact): Contact | undefined {
    const payerId = member?.address.autoPayerId;
    // Most members have no payer, and a search for a missing member would go through the whole club.
    if (!payerId) return undefined;
    return payerId === member.userAccountId ? member : this.addressBook.getContactSync(payerId, true);
  }

  /**
   * Whether a member is in a section with monthly payments. If the club hasn't chosen any sections, all members are.
   */
  async contactInAutoPaySection(
    { addressLabels }: { addressLabels?: AddressLabel[] },
    { clientSettings }: ClubRecord,
  ): Promise<boolean> {
    const sections = clientSettings?.autoPaySections ?? [];
    if (!sections.length) return true;
    const labels = await this.cls.allContactLabelsAsMap();
    const covered = new Set(sections.flatMap((id) => this.cls.allSeasonMatchingContactLabelsIds(id)));
    return (addressLabels ?? []).filter(isLive).some(({ contactLabelId }) => {
      const label = labels.get(contactLabelId);
      return (
        covered.has(contactLabelId) ||
        (!!label && isLive(label) && covered.has(label.parentSectionContactLabelId ?? 0))
      );
    });
  }

  /** Asks the user to agree to monthly payments, after all other modals have been closed. */
  async launchModal(club: ClubRecord): Promise<void> {
    if (this.isModalLaunching) return;
    this.isModalLaunching = true;
    try {
      for (let top = await this.modalController.getTop(); top; top = await this.modalController.getTop()) {
        await top.onDidDismiss();
        await this.delay(1000);
      }
      const isQuiet = joiningPages.some((page) => location.href.includes(page));
      if (isQuiet || !this.isCurrentClub(club) || !this.isCardShown.value) return;
      const targetUser = await firstDefinedValue(this.addressBook.getCurrentUserAddressLabels());
      const children = (await this.getChildrenWithAutoPay(targetUser, club)).map(
        (child) => child.userAccountId,
      );
      const inputs = {
        currentClub: club,
        autoPayAccount: this.getAutoPayAccountKey(club),
        targetUser,
        children,
      };
      const result = await this.modals.open(autoPay, inputs, { backdropDismiss: false });
      if (!result) return this.userActions.record('dismissAutoPay');
      this.hideCard();
      await this.checkUserPayment();
    } finally {
      this.isModalLaunching = false;
    }
  }

  /** Lets an administrator change a member's monthly limit and payer. */
  async editAutoPay(club: ClubRecord, member: Contact): Promise<void> {
    const inputs = { currentClub: club, autoPayAccount: this.getAutoPayAccountKey(club), targetUser: member };
    await this.modals.open(autoPay, { ...inputs, targetContact: member }, { backdropDismiss: false });
  }

  /** Checks whether the user has a card or direct debit for the monthly payment. */
  async checkUserPayment(): Promise<void> {
    const club = this.clubs.getCurrentClub();
    // Imported only when it is needed, because that file imports this one.
    const { AutoPayPaymentService } = await import('./auto-pay-payment.service');
    if (this.destroyRef.destroyed) return;
    await this.injector.get(AutoPayPaymentService).checkPaymentMethod(club, this.getAutoPayAccountKey(club));
  }

  delay(milliseconds: number): Promise<void> {
    return wait(milliseconds);
  }

  private async checkUserAutoPay(club: ClubRecord): Promise<void> {
    const hasAgreed = await this.hasAgreed(club);
    const user = await this.waitForUser();
    if (!user || !this.isCurrentClub(club)) return;
    // The guardians of a child decide about monthly payments.
    if (guardianIdsOf(user, club.addressBookId).length) return this.hideCard();

    const children = await this.getChildrenWithAutoPay(user, club);
    // Each child needs a payer, who has to agree to the club's current limit.
    const isOpen = (member: Pick<CurrentUser, 'address'>) =>
      !member.address?.autoPayerId ||
      (member.address.autoPayerId === user.userAccountId &&
        requestedMonthlyLimit(club, member) > agreedMonthlyLimit(club, member));
    const hasUnpaidChild = children.some((child) => !isDeletedMember(child) && isOpen(child));
    const isCovered = await this.contactInAutoPaySection(user, club);
    const isAsked = isCovered && (!hasAgreed || isOpen(user));
    if (!this.isCurrentClub(club)) return;
    if (!isAsked && !hasUnpaidChild) {
      this.hideCard();
      if (isCovered || children.length) {
        await this.checkUserPayment();
      }
      return;
    }

    this.isCardShown.next(true);
    const dismissed = await firstDefinedValue(this.userActions.hasAction('dismissAutoPay'));
    if (!dismissed || Date.now() - dismissed.latestDate > WEEK_MS) {
      await this.launchModal(club);
    }
  }

  private hasAgreed(club: ClubRecord): Promise<boolean> {
    return firstDefinedValue(this.observeAgreement(club));
  }

  private waitForUser(): Promise<CurrentUser | undefined> {
    const user = this.account.member.pipe(filter((member) => !!member?.address));
    return firstValueFrom(race(user, timer(USER_TIMEOUT_MS).pipe(map(() => undefined))), {
      defaultValue: undefined,
    });
  }

  /** The user's children who are in a section with monthly payments. */
  private async getChildrenWithAutoPay(
    user: Pick<CurrentUser, 'dependants'>,
    club: ClubRecord,
  ): Promise<Contact[]> {
    const ids = dependantIdsOf(user, club.addressBookId).sort((one, other) => one - other);
    const children = (await Promise.all(ids.map((id) => this.addressBook.getMissingContact(id)))).flat();
    const covered = await Promise.all(children.map((child) => this.contactInAutoPaySection(child, club)));
    return children.filter((_, at) => covered[at]);
  }

  private hideCard(): void {
    this.isCardShown.next(false);
  }

  private isCurrentClub({ club }: ClubRecord): boolean {
    return this.clubs.getCurrentClub().club === club;
  }
}
