import { computed, inject, Injectable, signal } from '@angular/core';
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
@Injectable()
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
    const mode = await this.alerts.ask('membersCenter.shirts.title', 'membersCenter.shirts.question', {
      cancel: 'Cancel',
      position: 'membersCenter.shirts.positions',
      shirtNo: 'membersCenter.shirts.numbers',
    });
    if (!mode) return;
    this.changedValues.set(new Map());
    this.editedField.set(mode);
  }

  valueOf(member: Contact, field: ShirtField): string {
    const typed = field === this.editedField() ? this.changedValues().get(member.userAccountId) : undefined;
    return typed ?? this.storedValue(member, field);
  }

  changeValue(member: Contact, value: string): void {
    const { userAccountId } = member;
    const others = [...this.changedValues()].filter(([id]) => id !== userAccountId);
    const isSame = value === this.storedValue(member, this.editedField() ?? 'shirtNo');
    this.changedValues.set(new Map(isSame ? others : [...others, [userAccountId, value]]));
  }

  /**
   * Saves the changed members one after another. Changes that the server refuses stay in the table, for another
   * attempt.
   */
  readonly saveShirtNumbers = new Task(async () => {
    const mode = this.editedField();
    if (!mode) return;

    // This includes people who wait to be accepted, because the table can show them.
    const edited = (this.table.allMembers() ?? []).filter(({ userAccountId }) =>
      this.changedValues().has(userAccountId),
    );
    // Members who are no longer in the table have no row to try again, so their changes are dropped.
    const ids = new Set(edited.map(({ userAccountId }) => userAccountId));
    this.changedValues.update((typed) => new Map([...typed].filter(([id]) => ids.has(id))));
    const work = async () => {
      for (const member of edited) {
        await this.saveMember(member, mode);
      }
    };
    await this.loader.withLoader(work, SAVE_TIMEOUT_MS, { message: `membersCenter.shirts.saving.${mode}` });
    if (!this.changedValues().size) {
      this.editedField.set(undefined);
    }
  });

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

  private async saveMember(known: Contact, mode: ShirtField): Promise<void> {
    // Shirt number and position are saved together, so the other value has to be up to date. If the member has left the
    // club, the server refuses the request below.
    const member = (await this.addressBook.requestContact(known.userAccountId)) ?? known;
    const { userAccountId, address } = member;
    const value = (field: ShirtField) =>
      field === mode ? (this.changedValues().get(userAccountId) ?? '') : this.storedValue(member, field);
    const position = { shirtNo: value('shirtNo'), position: value('position') };
    const saved = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { position: JSON.stringify(position) } },
    });
    if (!saved) return;
    this.changedValues.update((typed) => new Map([...typed].filter(([id]) => id !== userAccountId)));
  }
}
