import { Component, computed, inject, input, linkedSignal, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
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
  imports: [
    ionic,
    DependantInEventComponent,
    ModalHeadComponent,
    MoneyPipe,
    SelectTextDirective,
    TranslatePipe,
  ],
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

  private readonly memberUpdates = toSignal(this.addressBook.viewAddressBook);
  protected readonly minMonthlyLimit = MIN_MONTHLY_LIMIT;
  protected readonly currency = computed(() => this.currentClub().currency);
  protected readonly clubLimit = computed(() => this.currentClub().autoPayLimit ?? 0);

  protected readonly dependants = computed(() => {
    const dependants = this.getRelatives('dependants');
    const childrenIds = this.children();
    if (!childrenIds) return dependants;
    return dependants.filter(({ userAccountId }) => childrenIds.includes(userAccountId));
  });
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
  protected readonly namesToSelect = computed(() => {
    const requiredMembers = [this.targetUser(), ...this.onlyOneGuardian()];
    const missingMembers = requiredMembers.filter((member) => {
      const isSelected = this.checked().has(member.userAccountId);
      return !isSelected && !this.getOtherPayer(member);
    });
    return missingMembers.map(({ firstName }) => firstName).join(', ');
  });

  // The settings that only administrators can change.

  protected readonly monthlyLimit = linkedSignal(
    () => this.targetContact()?.address.autoPayLimit || this.clubLimit(),
  );
  protected readonly limitEdited = signal(false);
  /** The id of the person who pays for the member: a guardian, or the member. */
  protected readonly payerId = linkedSignal(() => this.targetContact()?.address.autoPayerId ?? 0);
  protected readonly possiblePayers = computed(() => {
    const member = this.targetContact();
    return member ? [member, ...this.guardians()] : [];
  });
  /** The monthly total for all selected people. */
  protected readonly agreedTotal = computed(() => {
    const selectedMembers = this.family().filter(({ userAccountId }) => this.checked().has(userAccountId));
    return sumAmounts(selectedMembers.map((member) => this.getRequestedLimit(member)));
  });
  protected readonly userTotal = computed(() => {
    const members = [this.targetContact(), ...this.dependants()].filter((member) => !!member);
    const selectedMembers = members.filter(({ userAccountId }) => this.checked().has(userAccountId));
    return selectedMembers.reduce((total, member) => total + this.getMemberLimit(member), 0);
  });

  protected readonly acknowledging = new Task(async () => {
    const areChangesSaved = await this.saveChanges(this.createAgreements());
    if (!areChangesSaved) return;

    const isAgreementRecorded = await this.attributes.recordAttribute('AUTO_PAY', 'true');
    if (isAgreementRecorded) {
      await this.close(true);
    } else {
      this.acknowledging.showError('autoPay.setUp.notSaved');
    }
  });

  protected readonly saving = new Task(async () => {
    const member = this.targetContact();
    if (!member) return;

    const isSaved = await this.saveChanges(this.getEditedSettings(member));
    if (isSaved) {
      await this.close(true);
    }
  });

  protected setChecked(memberId: number, isChecked: boolean): void {
    const checkedIds = new Set(this.checked());
    if (isChecked) {
      checkedIds.add(memberId);
    } else {
      checkedIds.delete(memberId);
    }
    this.checked.set(checkedIds);

    const isEditedMember = memberId === this.targetContact()?.userAccountId;
    if (isEditedMember) {
      this.payerId.set(isChecked ? memberId : 0);
    }
  }

  protected setAutoPayerId(payerId: number): void {
    const memberId = this.targetContact()?.userAccountId ?? 0;
    const paysThemselves = payerId === memberId;
    this.setChecked(memberId, paysThemselves);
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
  protected getOtherPayer({ userAccountId, address }: CurrentUser | Contact): Contact | undefined {
    const payerId = address?.autoPayerId ?? 0;
    const hasPayer = payerId > 0;
    const isEditedByAdministrator = !!this.targetContact();
    const isForUser = [userAccountId, payerId].includes(this.targetUser().userAccountId);
    const canUserDecide = isForUser && !isEditedByAdministrator;
    const isSelected = this.checked().has(userAccountId) || this.wasChecked().has(userAccountId);
    if (!hasPayer || canUserDecide || isSelected) return undefined;
    return this.addressBook.getContactSync(payerId);
  }

  protected getMemberLimit({ userAccountId, address }: Contact): number {
    const { autoPayLimit: savedLimit = 0 } = address;
    const isEditedMember = userAccountId === this.targetContact()?.userAccountId;
    const getsNewLimit = this.limitEdited() && this.checked().has(userAccountId);
    const hasNoLimitYet = !savedLimit && !this.limitEdited();
    return isEditedMember || getsNewLimit || hasNoLimitYet ? this.monthlyLimit() : savedLimit;
  }

  /**
   * Returns the ids of the people for whom the user already pays. If an officer has made the user the payer, this only
   * counts after the user has agreed.
   */
  private getInitiallyChecked(): ReadonlySet<number> {
    const { userAccountId: payerId } = this.targetUser();
    const editedMember = this.targetContact();
    const members = [editedMember ?? this.targetUser(), ...this.dependants()];
    const paidMembers = members.filter(({ address }) => {
      const isPaidByUser = address?.autoPayerId === payerId;
      const hasAgreed = !!editedMember || !!address?.autoPayAgreed;
      return isPaidByUser && hasAgreed;
    });
    return new Set(paidMembers.map(({ userAccountId }) => userAccountId));
  }

  private getRelatives(kind: 'dependants' | 'guardians'): Contact[] {
    this.memberUpdates();
    const getRelativeIds = kind === 'dependants' ? dependantIdsOf : guardianIdsOf;
    const relativeIds = getRelativeIds(this.targetUser(), this.currentClub().addressBookId);
    const relatives = relativeIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    return relatives.filter((member) => !isDeletedMember(member));
  }

  /** Returns the changes that an administrator has made to the payments of a member and their dependants. */
  private getEditedSettings({ userAccountId, address }: Contact): Map<number, Partial<ContactAddress>> {
    const changes = this.getChangedPayers(userAccountId);
    const memberChanges = { ...changes.get(userAccountId) };
    const hasNewPayer = this.payerId() !== (address.autoPayerId ?? 0);
    if (hasNewPayer) {
      memberChanges.autoPayerId = this.payerId();
    }
    changes.set(userAccountId, memberChanges);

    if (this.limitEdited()) {
      for (const memberId of [userAccountId, ...this.checked()]) {
        changes.set(memberId, { ...changes.get(memberId), autoPayLimit: this.monthlyLimit() });
      }
    }
    return changes;
  }

  /** Returns the changes to save: the given payer for all newly selected people, and no payer for deselected people. */
  private getChangedPayers(payerId: number): Map<number, Partial<ContactAddress>> {
    const selectedIds = this.checked();
    const previousIds = this.wasChecked();
    const changes = new Map<number, Partial<ContactAddress>>();
    for (const memberId of selectedIds) {
      if (!previousIds.has(memberId)) {
        changes.set(memberId, { autoPayerId: payerId });
      }
    }
    for (const memberId of previousIds) {
      if (!selectedIds.has(memberId)) {
        changes.set(memberId, { autoPayerId: 0 });
      }
    }
    return changes;
  }

  /** Returns the amounts to which the user agrees. They still apply if the club raises its limit later. */
  private createAgreements(): Map<number, Partial<ContactAddress>> {
    const { userAccountId: payerId } = this.targetUser();
    const changes = new Map<number, Partial<ContactAddress>>();
    for (const member of this.family()) {
      const isSelected = this.checked().has(member.userAccountId);
      const wasPaidByUser = member.address?.autoPayerId === payerId;
      if (isSelected) {
        const autoPayAgreed = { upTo: this.getRequestedLimit(member), currency: this.currency() };
        changes.set(member.userAccountId, { autoPayerId: payerId, autoPayAgreed });
      } else if (wasPaidByUser) {
        changes.set(member.userAccountId, { autoPayerId: 0 });
      }
    }
    return changes;
  }

  /** Saves the changes one after the other. Stops and returns false if one is refused, which shows a message. */
  private async saveChanges(changes: Map<number, Partial<ContactAddress>>): Promise<boolean> {
    for (const [targetUserAccountId, address] of changes) {
      const [member] = await this.addressBook.getMissingContact(targetUserAccountId);
      const hasChanges = Object.keys(address).length > 0;
      if (!member || !hasChanges) continue;

      const { addressId, addressBookId } = member.address;
      const request = { addressId, addressBookId, targetUserAccountId, updateFields: { address } };
      const savedMembers = await this.addressBook.updateProfileFields(request);
      if (!savedMembers) return false;
    }
    return true;
  }
}
