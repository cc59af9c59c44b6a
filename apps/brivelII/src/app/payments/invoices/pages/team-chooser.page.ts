/*
 * Shows a club manager's teams in a modal and moves on to the events of the team that is clicked.
 * The opener passes the teams and the purpose as inputs, and the typed search text narrows the
 * list through a computed signal. A click pushes the event selector onto the surrounding
 * navigation stack, together with the clicked team and the purpose.
 */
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

/** If there are more teams than this, the page has a search. */
const MAX_TEAMS_WITHOUT_SEARCH = 8;

/** Lets a manager choose one of their teams, and then one of its events. */
@Component({
  selector: 'app-team-chooser',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'quickLinks.selectTeam' | translate" [showBackButton]="showBack()" />
    <ion-content>
      @if (showSearch() && userTeams().length > maxTeamsWithoutSearch) {
        <ion-searchbar
          [placeholder]="'chooseTeam.search' | translate"
          (ionInput)="searchText.set($event.detail.value ?? '')"
        />
      }
      <ion-list>
        @for (team of shownTeams(); track team.contactLabelId) {
          <ion-item button (click)="openEventsOfTeam(team)">
            <app-contact-label-icon slot="start" [contactLabel]="team" />
            <ion-label class="clip">{{ team.name }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class TeamChooserPage extends ModalScreen<void> {
  /**
   * Comes from the ion-nav around this page. Without one, the injection fails and the page can't
   * be created.
   */
  private readonly stack = inject(IonNav);

  readonly userTeams = input.required<ContactLabel[]>();
  readonly purpose = input.required<EventPurpose>();
  readonly currentUser = input<CurrentUser>();
  readonly currentClub = input<ClubRecord>();
  readonly showBack = input<boolean>();
  readonly fromQuickLinks = input<boolean>();
  readonly navId = input<string>();
  /**
   * Not enough to show the search by itself: with this set, 8 teams still give no search field,
   * but 9 do.
   */
  readonly showSearch = input<boolean>();

  /**
   * Templates can reach members of the class but not constants of the module, hence this copy.
   */
  protected readonly maxTeamsWithoutSearch = MAX_TEAMS_WITHOUT_SEARCH;
  protected readonly searchText = signal('');
  protected readonly shownTeams = computed(() => {
    // The typed text and the names both go through the same conversion, so they are compared in
    // the same form. Spaces around the typed text don't prevent a match.
    const text = toSearchText(this.searchText().trim());
    return this.userTeams().filter(({ name }) => toSearchText(name).includes(text));
  });

  protected async openEventsOfTeam(myTeam: ContactLabel): Promise<void> {
    await this.stack.push(await eventSelector(), { myTeam, purpose: this.purpose() });
  }
}
