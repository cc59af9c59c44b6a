import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { isSelected } from '@common/events';
import { isLive } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventUser } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

export type Scorer = { userAccountId: number } | { opposition: string };

/** Asks who did something in a match: a player, or the opponent. */
@Component({
  selector: 'app-choose-player',
  imports: [ionic, ModalHeadComponent, ContactRowComponent, LoadingStateComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'events.newEvent.stats.choosePlayer' | translate" />
    <ion-content>
      <section>
        <h2 class="head">{{ 'events.newEvent.stats.opposition' | translate }}</h2>
        <ion-list>
          <ion-item button [detail]="false" (click)="selectedOpposition()">
            <ion-label>{{ opposition() }}</ion-label>
          </ion-item>
        </ion-list>
      </section>
      @for (group of viewContacts(); track group.heading) {
        <section>
          <h2 class="head">{{ 'events.newEvent.stats.' + group.heading | translate }}</h2>
          <ion-list>
            @for (contact of group.contacts; track contact.userAccountId) {
              <app-contact [contact]="contact" [detail]="false" (click)="selected(contact.userAccountId)" />
            }
          </ion-list>
        </section>
      }
      <app-loading-state [value]="isWhole() || undefined" />
    </ion-content>
  `,
})
export class ChoosePlayerComponent extends ModalScreen<Scorer> {
  private readonly contactUtils = inject(ContactUtilsService);

  readonly eventUsers = input.required<EventUser[]>();
  /** The teams of the match. Their players are shown if the invited people can't be loaded. */
  readonly contactLabelIds = input.required<number[]>();
  readonly opposition = input.required<string>();

  private readonly addressBook = inject(AddressBookService);
  private readonly book = toSignal(this.addressBook.viewAddressBook);
  protected readonly isWhole = toSignal(this.addressBook.full2022AddressBookReady);
  /** The selected players, followed by the others, because one of them may have been a substitute. */
  protected readonly viewContacts = computed(() => {
    const team = new Set(this.eventUsers().filter(isSelected).map(idOf));
    const others = new Set(
      this.eventUsers()
        .map(idOf)
        .filter((id) => !team.has(id)),
    );
    const among = (isOne: (contact: Contact) => boolean) =>
      this.contactUtils.sortContacts((this.book() ?? []).filter(isOne));
    const isKnown = !!this.eventUsers().length;
    return [
      { heading: 'team', contacts: among((contact) => team.has(idOf(contact))) },
      {
        heading: team.size ? 'others' : 'team',
        contacts: among((contact) => (isKnown ? others.has(idOf(contact)) : this.plays(contact))),
      },
    ].filter(({ contacts }) => contacts.length);
  });

  constructor() {
    super();
    void this.addressBook.waitForAllMembers();
  }

  private plays({ addressLabels = [] }: Contact): boolean {
    return addressLabels.some(
      (place) =>
        isLive(place) && place.clubRole.isPlayer && this.contactLabelIds().includes(place.contactLabelId),
    );
  }

  protected selected(userAccountId: number): Promise<void> {
    return this.close({ userAccountId });
  }

  protected selectedOpposition(): Promise<void> {
    return this.close({ opposition: this.opposition() });
  }
}

const idOf = ({ userAccountId }: { userAccountId: number }) => userAccountId;
