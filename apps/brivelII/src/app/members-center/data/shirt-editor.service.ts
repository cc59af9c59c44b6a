import { computed, inject, Service, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { Task } from '@app/shared/task';
import type { Contact } from '@common/wire/contacts';
import { MembersTableService } from './members-table.service';

export type ShirtField = 'shirtNo' | 'position';

/** The time limit for saving all members. It is long, because each request has its own limit. */
const SAVE_TIMEOUT_MS = 600_000;

/** Edits the shirt numbers or positions of members directly in the table. */
@Service({ autoProvided: false })
export class ShirtEditorService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly loader = inject(LoaderService);
  private readonly table = inject(MembersTableService);

  /** The column that is being edited. */
  readonly editedField = signal<ShirtField | undefined>(undefined);
  private readonly changedValues = signal<ReadonlyMap<number, string>>(new Map());
  readonly changeCount = computed(() => this.changedValues().size);

  /** Asks whether to edit shirt numbers or positions. */
  async chooseFieldToEdit(): Promise<void> {
    const field = await this.alerts.ask('membersCenter.shirts.title', 'membersCenter.shirts.question', {
      cancel: 'Cancel',
      position: 'membersCenter.shirts.positions',
      shirtNo: 'membersCenter.shirts.numbers',
    });
    if (!field) return;

    this.changedValues.set(new Map());
    this.editedField.set(field);
  }

  /** The value that the person has typed, or otherwise the stored one. */
  valueOf(member: Contact, field: ShirtField): string {
    const isEdited = field === this.editedField();
    const changedValue = isEdited ? this.changedValues().get(member.userAccountId) : undefined;
    return changedValue ?? this.storedValue(member, field);
  }

  changeValue(member: Contact, value: string): void {
    const changedValues = new Map(this.changedValues());
    changedValues.delete(member.userAccountId);
    const isChanged = value !== this.storedValue(member, this.editedField() ?? 'shirtNo');
    if (isChanged) {
      changedValues.set(member.userAccountId, value);
    }
    this.changedValues.set(changedValues);
  }

  /**
   * Saves the changed members one after another. Changes that the server refuses stay in the table, for another
   * attempt.
   */
  readonly saveShirtNumbers = new Task(async () => {
    const field = this.editedField();
    if (!field) return;

    // This includes people who wait to be accepted, because the table can show them.
    const allMembers = this.table.allMembers() ?? [];
    const changedMembers = allMembers.filter(({ userAccountId }) => this.changedValues().has(userAccountId));
    // Members who are no longer in the table have no row to try again, so their changes are dropped.
    const changedIds = new Set(changedMembers.map(({ userAccountId }) => userAccountId));
    this.keepChangedValues((id) => changedIds.has(id));

    const saveAll = async () => {
      for (const member of changedMembers) {
        await this.saveMember(member, field);
      }
    };
    await this.loader.withLoader(saveAll, SAVE_TIMEOUT_MS, {
      message: `membersCenter.shirts.saving.${field}`,
    });
    const isComplete = !this.changedValues().size;
    if (isComplete) {
      this.editedField.set(undefined);
    }
  });

  private keepChangedValues(shouldKeep: (userAccountId: number) => boolean): void {
    this.changedValues.update((values) => new Map([...values].filter(([id]) => shouldKeep(id))));
  }

  async cancelEditing(): Promise<void> {
    if (this.changeCount()) {
      const isSure = await this.alerts.confirm(
        'membersCenter.shirts.unsaved',
        'membersCenter.shirts.unsavedText',
        'Yes',
        'No',
      );
      if (!isSure) return;
    }
    this.changedValues.set(new Map());
    this.editedField.set(undefined);
  }

  private storedValue(member: Contact, field: ShirtField): string {
    const { position } = this.table.tableMemberOf()(member);
    return String((position && position[field]) || '');
  }

  private async saveMember(listedMember: Contact, editedField: ShirtField): Promise<void> {
    // Shirt number and position are saved together, so the other value has to be up to date. If the member has left the
    // club, the server refuses the request below.
    const currentMember = await this.addressBook.requestContact(listedMember.userAccountId);
    const member = currentMember ?? listedMember;
    const { userAccountId, address } = member;
    const position = {
      shirtNo: this.storedValue(member, 'shirtNo'),
      position: this.storedValue(member, 'position'),
    };
    position[editedField] = this.changedValues().get(userAccountId) ?? '';
    const savedMembers = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { position: JSON.stringify(position) } },
    });
    if (savedMembers) {
      this.keepChangedValues((id) => id !== userAccountId);
    }
  }
}
