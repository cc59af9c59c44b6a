/*
 * Works on a local list of squad entries, in which headings and members share one order and are
 * identified by their index. Each edit replaces the list with a new array, so the input array
 * stays as it was. Members are edited in a separate dialog, whose answer is merged into the entry
 * or removes it. The list is handed back only when the update closes the form.
 */
import { Component, ElementRef, inject, input, linkedSignal, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, tallSheet } from '@app/shared/modal.service';
import { fullName } from '@common/members';
import type { ReorderEndCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import type { SquadPerson } from '../data/team-squad';

/** This value means that a role or number isn't shown. */
const HIDDEN = '!hidden';

/** Edits a team's squad for the website: the order, headings, numbers, positions and contact options. */
@Component({
  selector: 'app-organise-squad',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './organise-squad.page.html',
  styleUrl: './organise-squad.page.css',
})
export class OrganiseSquadComponent extends FormScreen<SquadPerson[]> {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly modals = inject(ModalService);

  /** The squad when this form opens. The changes are only returned if the person taps "Update". */
  readonly teamData = input.required<SquadPerson[]>();

  /**
   * Starts as the very array of the input, and starts again from it if the input changes, so edits
   * must never mutate it in place.
   */
  protected readonly squadEntries = linkedSignal(() => this.teamData());
  protected readonly hasChanges = signal(false);
  protected readonly hiddenValue = HIDDEN;
  protected readonly nameOf = fullName;

  protected async update(): Promise<void> {
    await this.close(this.squadEntries());
  }

  protected addSubTitle(): void {
    // The new heading goes to the front, which moves every other entry up by one index and makes
    // the heading's field the first match for the query below.
    this.squadEntries.update((entries) => [{ subtitle: '' }, ...entries]);
    const focusNewField = () => this.element.querySelector<HTMLElement>('.title input')?.focus();
    // Wait until the new field is rendered.
    setTimeout(focusNewField);
  }

  /** Removes a heading or a member from the list. */
  protected removeSubTitle(removedIndex: number): void {
    this.squadEntries.update((entries) => entries.filter((_entry, index) => index !== removedIndex));
    this.hasChanges.set(true);
  }

  /**
   * Overwrites only the given fields of one entry and keeps the rest.
   */
  protected changeEntry(changedIndex: number, changes: Partial<SquadPerson>): void {
    this.squadEntries.update((entries) =>
      entries.map((entry, index) => (index === changedIndex ? { ...entry, ...changes } : entry)),
    );
    this.hasChanges.set(true);
  }

  /** Edits everything that the website shows about a member, or removes them from the squad. */
  protected async editPlayer(entry: SquadPerson, index: number): Promise<void> {
    const { contact } = entry;
    // Headings have no contact, so there is nothing to edit.
    if (!contact) return;

    // The dialog has its own names for some fields: clubRole becomes position, and shirtNo becomes
    // shirtNumber. The answer is mapped back below.
    const person = {
      contact,
      firstName: contact.firstName,
      lastName: contact.lastName,
      userAccountId: entry.userAccountId,
      position: entry.clubRole,
      shirtNumber: entry.shirtNo,
      canMessage: entry.canMessage,
      useProfileImage: entry.useProfileImage,
    };
    const inputs = { modify: true, person, template: 'websiteSquad' } as const;
    const { createPlayer } = await import('@app/vimbly/vimbly.screens');
    const answer = await this.modals.open(createPlayer, inputs, tallSheet);
    if (!answer) return;

    if ('deleted' in answer && answer.deleted) {
      this.removeSubTitle(index);
    }
    if ('updated' in answer) {
      const { userAccountId, contact, position, shirtNumber, useProfileImage, canMessage } = answer.updated;
      // A missing position or number becomes an empty string, which replaces the old value.
      this.changeEntry(index, {
        userAccountId,
        contact,
        clubRole: position ?? '',
        shirtNo: shirtNumber ?? '',
        useProfileImage: !!useProfileImage,
        canMessage: !!canMessage,
      });
    }
  }

  protected doReorder({ detail }: ReorderEndCustomEvent): void {
    // Ionic reorders the array it receives, hence the copy. Moving index 0 to 2 turns A, B, C into
    // B, C, A.
    const reorderedEntries = detail.complete([...this.squadEntries()]) as SquadPerson[];
    this.squadEntries.set(reorderedEntries);
    const hasMoved = detail.from !== detail.to;
    if (hasMoved) {
      this.hasChanges.set(true);
    }
  }

  protected inputValue({ target }: Event): string {
    return (target as HTMLInputElement).value;
  }
}
