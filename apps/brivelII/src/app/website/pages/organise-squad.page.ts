import { Component, ElementRef, inject, input, linkedSignal, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { tallSheet } from '@app/vimbly/data/looks';
import { createPlayer } from '@app/vimbly/vimbly.screens';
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

  protected readonly list = linkedSignal(() => this.teamData());
  protected readonly hasChanges = signal(false);
  protected readonly hiddenValue = HIDDEN;
  protected readonly nameOf = fullName;

  protected async update(): Promise<void> {
    await this.close(this.list());
  }

  protected addSubTitle(): void {
    this.list.update((list) => [{ subtitle: '' }, ...list]);
    // Wait until the new field is rendered.
    setTimeout(() => this.element.querySelector<HTMLElement>('.title input')?.focus());
  }

  protected removeSubTitle(index: number): void {
    this.list.update((list) => list.filter((_, at) => at !== index));
    this.hasChanges.set(true);
  }

  protected changeEntry(index: number, changes: Partial<SquadPerson>): void {
    this.list.update((list) => list.map((entry, at) => (at === index ? { ...entry, ...changes } : entry)));
    this.hasChanges.set(true);
  }

  /** Edits everything that the website shows about a member, or removes them from the squad. */
  protected async editPlayer(entry: SquadPerson, index: number): Promise<void> {
    const { contact, userAccountId, clubRole: position, shirtNo: shirtNumber } = entry;
    if (!contact) return;

    const { firstName, lastName } = contact;
    const { canMessage, useProfileImage } = entry;
    const person = { contact, firstName, lastName, userAccountId, position, shirtNumber };
    const answer = await this.modals.open(
      createPlayer,
      { modify: true, person: { ...person, canMessage, useProfileImage }, template: 'websiteSquad' },
      tallSheet,
    );
    if (answer && 'deleted' in answer && answer.deleted) {
      this.removeSubTitle(index);
    }
    if (!answer || !('updated' in answer)) return;

    const { updated } = answer;
    this.changeEntry(index, {
      userAccountId: updated.userAccountId,
      contact: updated.contact,
      clubRole: updated.position ?? '',
      shirtNo: updated.shirtNumber ?? '',
      useProfileImage: !!updated.useProfileImage,
      canMessage: !!updated.canMessage,
    });
  }

  protected doReorder({ detail }: ReorderEndCustomEvent): void {
    this.list.set(detail.complete([...this.list()]) as SquadPerson[]);
    if (detail.from !== detail.to) {
      this.hasChanges.set(true);
    }
  }

  protected inputValue({ target }: Event): string {
    return (target as HTMLInputElement).value;
  }
}
