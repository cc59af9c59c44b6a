import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { EventUser } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

export type Scorer = { userAccountId: number } | { opposition: string };

/** Who did something in a match: a player, or the other side. */
@Component({
  selector: 'app-choose-player',
  imports: [ionic, ContactRowComponent, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header [otherTitle]="'events.newEvent.stats.choosePlayer' | translate" />
    <ion-content>
      <section>
        <h2 class="head">{{ 'events.newEvent.stats.opposition' | translate }}</h2>
        <ion-list>
          <ion-item button [detail]="false" (click)="selectedOpposition()">
            <ion-label>{{ opposition() }}</ion-label>
          </ion-item>
        </ion-list>
      </section>
      <section>
        <h2 class="head">{{ 'events.newEvent.stats.team' | translate }}</h2>
        <ion-list>
          @for (contact of viewContacts(); track contact.userAccountId) {
            <app-contact [contact]="contact" [detail]="false" (click)="selected(contact.userAccountId)" />
          } @empty {
            @if (!book()) {
              @for (row of [1, 2, 3, 4, 5]; track row) {
                <ion-item><ion-skeleton-text style="inline-size: 60%" /></ion-item>
              }
            }
          }
        </ion-list>
      </section>
    </ion-content>
  `,
})
export class ChoosePlayerComponent extends ModalScreen<Scorer> {
  private readonly utils = inject(ContactUtilsService);

  readonly eventUsers = input.required<EventUser[]>();
  readonly opposition = input.required<string>();

  protected readonly book = toSignal(inject(AddressBookService).viewAddressBook);
  protected readonly viewContacts = computed(() => {
    const ids = new Set(this.eventUsers().map(({ userAccountId }) => userAccountId));
    return this.utils.sortContacts((this.book() ?? []).filter(({ userAccountId }) => ids.has(userAccountId)));
  });

  protected selected(userAccountId: number): Promise<void> {
    return this.close({ userAccountId });
  }

  protected selectedOpposition(): Promise<void> {
    return this.close({ opposition: this.opposition() });
  }
}
