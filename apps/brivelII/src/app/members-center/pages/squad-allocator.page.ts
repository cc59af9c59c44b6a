/*
 * Lists the club's teams with a search field, and a tap on a team adds the selected members to it
 * through SquadsService. The component provides that service itself, so each opened page gets its
 * own instance. The bell button sets a flag that is passed along with each addition. Nested teams
 * are indented by 20 pixels per level on top of 16, so depthIndex 2 gives 56. Adding doesn't close
 * the page; only the back button does, and it then informs the opener.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { normaliseForSearch, searchWordsOf } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { TickedMembersComponent } from '../components/ticked-members.component';
import { labelPurposes } from '../data/label-kinds';
import { SquadsService } from '../data/squads.service';

/** Adds all selected members to a team. */
@Component({
  selector: 'app-squad-allocator',
  imports: [ionic, ContactLabelIconComponent, TickedMembersComponent, TranslatePipe],
  providers: [SquadsService],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button fill="clear" [attr.aria-label]="'Cancel' | translate" (click)="onCancel()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title>
          <h1>{{ 'manageClub.membersCenter.squadAllocator' | translate }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button
            fill="clear"
            [attr.aria-label]="'squads.notify' | translate"
            [attr.aria-pressed]="sendNotifications()"
            (click)="toggleNotifications()"
          >
            <ion-icon
              slot="icon-only"
              [name]="sendNotifications() ? 'notifications-outline' : 'notifications-off-outline'"
            />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <h2>{{ 'squads.add.heading' | translate }}</h2>
      <p class="soft">{{ 'squads.' + (sendNotifications() ? 'notified' : 'notNotified') | translate }}</p>
      <app-ticked-members />
      <ion-searchbar
        [placeholder]="'chooseTeam.search' | translate"
        (ionInput)="searchText.set($event.detail.value ?? '')"
      />
      <ion-list>
        @for (entry of foundTeams(); track entry.contactLabel.contactLabelId) {
          <ion-item
            button
            [detail]="false"
            [disabled]="!squads.selectedUsers().length"
            [style.--padding-start.px]="16 + 20 * entry.depthIndex"
            (click)="selectTeam(entry.contactLabel)"
          >
            <app-contact-label-icon slot="start" [contactLabel]="entry.contactLabel" />
            <ion-label class="clip">
              <h3>{{ entry.contactLabel.name }}</h3>
              <p>
                @for (kind of labelPurposes(entry.contactLabel); track kind; let first = $first) {
                  {{ first ? '' : '· ' }}{{ 'clubTools.structure.kinds.' + kind | translate }}
                }
              </p>
            </ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
  styles: `
    h2 {
      font: var(--kit-title);
    }
  `,
})
export class SquadAllocatorComponent {
  protected readonly squads = inject(SquadsService);
  /**
   * Null when the page isn't inside an IonNav. In that case onCancel() skips the navigation but
   * still runs the callback.
   */
  private readonly stack = inject(IonNav, { optional: true });

  /** Called when the page is closed, so that the table can clear its selection. */
  readonly callBack = input<() => unknown>();

  /**
   * Templates can only reach members of the class, so the imported function is exposed as a field.
   */
  protected readonly labelPurposes = labelPurposes;
  protected readonly sendNotifications = signal(true);
  protected readonly searchText = signal('');
  protected readonly foundTeams = computed(() => {
    const searchWords = searchWordsOf(this.searchText());
    return this.squads.viewContactLabels().filter(({ contactLabel }) => {
      const teamName = normaliseForSearch(contactLabel.name);
      // Every word must occur somewhere in the name, in any order and also within a word: "blue"
      // and "eag" both match "eagles blue". With no words, every() is true and all teams stay
      // listed. A nested team can match without its parent and keeps its indentation.
      return searchWords.every((word) => teamName.includes(word));
    });
  });

  protected toggleNotifications(): void {
    this.sendNotifications.update((areSent) => !areSent);
  }

  protected async selectTeam(team: ContactLabel): Promise<void> {
    // The flag is read at the moment of the tap, so switching the bell afterwards only affects
    // later additions.
    await this.squads.addSelectedToTeam(team, this.sendNotifications());
  }

  protected async onCancel(): Promise<void> {
    // This goes back to the first page of the stack, however many pages lie between. The callback
    // waits for it, so the table's selection is cleared after the navigation, and not at all if
    // the navigation rejects.
    await this.stack?.popToRoot();
    const notifyTable = this.callBack();
    notifyTable?.();
  }
}
