import { Component, computed, inject, input, linkedSignal, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { requestedMonthlyLimit } from '@common/auto-pay';
import { dependantIdsOf, guardianIdsOf, isDeletedMember } from '@common/members';
import { sumAmounts } from '@common/money';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** The lowest monthly limit. Smaller payments wouldn't be worth their fees. */
const MIN_MONTHLY_LIMIT = 30;

/** Asks a user to agree to the club's monthly payments, or lets an administrator change those of a member. */
@Component({
  selector: 'app-auto-pay',
  imports: [ionic, ModalHeadComponent, DependantInEventComponent, MoneyPipe, TranslatePipe],
  templateUrl: './auto-pay.page.html',
})
export class AutoPayModalComponent extends ModalScreen<true> {
  private readonly addressBook = inject(AddressBookService);
  private readonly attributes = inject(UserAttributesService);

  readonly currentClub = input.required<ClubRecord>();
  readonly autoPayAccount = input.required<string>();
  readonly targetUser = input.required<CurrentUser | Contact>();
  readonly targetContact = input<Contact>();
  readonly children = input<number[]>();

  private readonly members = toSignal(this.addressBook.viewAddressBook);
  protected readonly minMonthlyLimit = MIN_MONTHLY_LIMIT;
  protected readonly currency = computed(() => this.currentClub().currency);
  protected readonly clubLimit = computed(() => this.currentClub().autoPayLimit ?? 0);

  protected readonly dependants = computed(() =>
    this.getRelatives('dependants').filter(
      ({ userAccountId }) => this.children()?.includes(userAccountId) ?? true,
    ),
  );
  protected readonly family = computed(() => [this.targetUser(), ...this.dependants()]);
  private readonly guardians = computed(() => this.getRelatives('guardians'));

  private readonly wasChecked = computed<ReadonlySet<number>>(() => this.getInitiallyChecked());
  /** The people for whom the user or the member pays. The selection stays when other data of these people changes. */
  protected readonly checked = linkedSignal({
    source: computed(() =>
      this.family()
        .map(({ userAccountId }) => userAccountId)
        .join(),
    ),
    computation: () => untracked(this.wasChecked),
  });

  /** The children who have no other guardian to pay for them. */
  private readonly onlyOneGuardian = computed(() =>
    this.dependants().filter((child) => guardianIdsOf(child, this.currentClub().addressBookId).length === 1),
  );
  /** The names of the people who still have to be selected before the user can agree. */
  protected readonly namesToSelect = computed(() =>
    [this.targetUser(), ...this.onlyOneGuardian()]
      .filter((member) => !this.checked().has(member.userAccountId) && !this.getOtherPayer(member))
      .map(({ firstName }) => firstName)
      .join(', '),
  );

  // The settings that only administrators can change.

  protected readonly monthlyLimit = linkedSignal(
    () => this.targetContact()?.address.autoPayLimit || this.clubLimit(),
  );
  protected readonly limitEdited = signal(false);
  /** The id of the person who pays for the member: a guardian, or the member. */
  protected readonly payerId = linkedSignal(() => this.targetContact()?.address.autoPayerId ?? 0);
  protected readonly possiblePayers = computed(() => {
    const contact = this.targetContact();
    return contact ? [contact, ...this.guardians()] : [];
  });
  /** The monthly total for all selected people. */
  protected readonly agreedTotal = computed(() =>
    sumAmounts(
      this.family().flatMap((one) =>
        this.checked().has(one.userAccountId) ? this.getRequestedLimit(one) : [],
      ),
    ),
  );
  protected readonly userTotal = computed(() =>
    [this.targetContact(), ...this.dependants()]
      .filter((member) => member && this.checked().has(member.userAccountId))
      .reduce((total, member) => total + (member ? this.getMemberLimit(member) : 0), 0),
  );

  protected readonly acknowledging = new Task(async () => {
    if (!(await this.saveChanges(this.createAgreements()))) return;
    if (await this.attributes.recordAttribute('AUTO_PAY', 'true')) {
      await this.close(true);
    } else {
      this.acknowledging.showError('autoPay.setUp.notSaved');
    }
  });

  protected readonly saving = new Task(async () => {
    const contact = this.targetContact();
    if (!contact) return;

    const { userAccountId } = contact;
    const limit = this.limitEdited() ? { autoPayLimit: this.monthlyLimit() } : {};
    const changes = this.getChangedPayers(userAccountId);
    const own = changes.get(userAccountId) ?? {};
    if (this.payerId() !== (contact.address.autoPayerId ?? 0)) {
      own.autoPayerId = this.payerId();
    }
    changes.set(userAccountId, { ...own, ...limit });
    if (this.limitEdited()) {
      for (const id of this.checked()) {
        changes.set(id, { ...changes.get(id), ...limit });
      }
    }
    if (await this.saveChanges(changes)) {
      await this.close(true);
    }
  });

  protected setChecked(userAccountId: number, isChecked: boolean): void {
    const next = new Set(this.checked());
    if (isChecked) {
      next.add(userAccountId);
    } else {
      next.delete(userAccountId);
    }
    this.checked.set(next);
    if (userAccountId === this.targetContact()?.userAccountId) {
      this.payerId.set(isChecked ? userAccountId : 0);
    }
  }

  protected setAutoPayerId(payerId: number): void {
    const own = this.targetContact()?.userAccountId ?? 0;
    this.setChecked(own, payerId === own);
    this.payerId.set(payerId);
  }

  protected setLimit(limit: string | number | null | undefined): void {
    this.monthlyLimit.set(Number(limit) || 0);
    this.limitEdited.set(true);
  }

  protected getRequestedLimit(member: CurrentUser | Contact): number {
    return requestedMonthlyLimit(this.currentClub(), member);
  }

  /** The other person who already pays for this member. Users can always choose to pay for themselves. */
  protected getOtherPayer(member: CurrentUser | Contact): Contact | undefined {
    const { userAccountId, address } = member;
    const payerId = address?.autoPayerId ?? 0;
    const own = this.targetUser().userAccountId;
    const isSelf = !this.targetContact() && (userAccountId === own || payerId === own);
    const isOpen = isSelf || this.checked().has(userAccountId) || this.wasChecked().has(userAccountId);
    return isOpen || payerId < 1 ? undefined : this.addressBook.getContactSync(payerId);
  }

  protected getMemberLimit({ userAccountId, address }: Contact): number {
    const { autoPayLimit = 0 } = address;
    if (userAccountId === this.targetContact()?.userAccountId) return this.monthlyLimit();
    if (this.limitEdited() && this.checked().has(userAccountId)) return this.monthlyLimit();
    return this.limitEdited() ? autoPayLimit : autoPayLimit || this.monthlyLimit();
  }

  /**
   * Returns the ids of the people for whom the user already pays. If an officer has made the user the payer, this only
   * counts after the user has agreed.
   */
  private getInitiallyChecked(): ReadonlySet<number> {
    const { userAccountId } = this.targetUser();
    const contact = this.targetContact();
    const paid = [contact ?? this.targetUser(), ...this.dependants()].filter(
      ({ address }) => address?.autoPayerId === userAccountId && (contact || address.autoPayAgreed),
    );
    return new Set(paid.map((member) => member.userAccountId));
  }

  private getRelatives(kind: 'dependants' | 'guardians'): Contact[] {
    this.members();
    const idsOf = kind === 'dependants' ? dependantIdsOf : guardianIdsOf;
    return idsOf(this.targetUser(), this.currentClub().addressBookId)
      .flatMap((id) => this.addressBook.getContactSync(id) ?? [])
      .filter((member) => !isDeletedMember(member));
  }

  /** Returns the changes to save: the given payer for all newly selected people, and no payer for deselected people. */
  private getChangedPayers(payerId: number): Map<number, Partial<ContactAddress>> {
    const now = this.checked();
    const before = this.wasChecked();
    return new Map([
      ...[...now].filter((id) => !before.has(id)).map((id) => [id, { autoPayerId: payerId }] as const),
      ...[...before].filter((id) => !now.has(id)).map((id) => [id, { autoPayerId: 0 }] as const),
    ]);
  }

  /** Records the amounts that the user has agreed to. If the club raises its limit later, these still apply. */
  private createAgreements(): Map<number, Partial<ContactAddress>> {
    const { userAccountId: autoPayerId } = this.targetUser();
    const changes = this.family().flatMap((member): [number, Partial<ContactAddress>][] => {
      const { userAccountId, address } = member;
      const autoPayAgreed = { upTo: this.getRequestedLimit(member), currency: this.currency() };
      if (this.checked().has(userAccountId)) return [[userAccountId, { autoPayerId, autoPayAgreed }]];
      return address?.autoPayerId === autoPayerId ? [[userAccountId, { autoPayerId: 0 }]] : [];
    });
    return new Map(changes);
  }

  /** Saves the changes one after the other. Stops and returns false if one is refused, which shows a message. */
  private async saveChanges(changes: Map<number, Partial<ContactAddress>>): Promise<boolean> {
    for (const [targetUserAccountId, address] of changes) {
      const [contact] = await this.addressBook.getMissingContact(targetUserAccountId);
      if (!contact || !Object.keys(address).length) continue;
      const { addressId, addressBookId } = contact.address;
      const request = { addressId, addressBookId, targetUserAccountId, updateFields: { address } };
      if (!(await this.addressBook.updateProfileFields(request))) return false;
    }
    return true;
  }
}
