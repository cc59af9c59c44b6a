import { Component, computed, inject, input, signal } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import type { EventPurpose } from '../data/quick-entries';
import { toSearchText } from '../data/row-search';
import { eventSelector } from '../invoices.screens';

/** With fewer teams than this, the page shows no search. */
const FEW = 8;

/** Lets a manager choose one of their teams. */
@Component({
  selector: 'app-team-chooser',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'quickLinks.selectTeam' | translate" [showBackButton]="showBack()" />
    <ion-content>
      @if (showSearch() && userTeams().length > few) {
        <ion-searchbar
          [placeholder]="'chooseTeam.search' | translate"
          (ionInput)="typed.set($event.detail.value ?? '')"
        />
      }
      <ion-list>
        @for (team of shown(); track team.contactLabelId) {
          <ion-item button (click)="choose(team)">
            <app-contact-label-icon slot="start" [contactLabel]="team" />
            <ion-label class="clip">{{ team.name }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class TeamChooserPage extends ModalScreen<void> {
  private readonly stack = inject(IonNav);

  readonly userTeams = input.required<ContactLabel[]>();
  readonly purpose = input.required<EventPurpose>();
  readonly currentUser = input<CurrentUser>();
  readonly currentClub = input<ClubRecord>();
  readonly showBack = input<boolean>();
  readonly fromQuickLinks = input<boolean>();
  readonly navId = input<string>();
  readonly showSearch = input<boolean>();

  protected readonly few = FEW;
  protected readonly typed = signal('');
  protected readonly shown = computed(() => {
    const text = toSearchText(this.typed().trim());
    return this.userTeams().filter(({ name }) => toSearchText(name).includes(text));
  });

  protected async choose(myTeam: ContactLabel): Promise<void> {
    await this.stack.push(await eventSelector(), { myTeam, purpose: this.purpose() });
  }
}
