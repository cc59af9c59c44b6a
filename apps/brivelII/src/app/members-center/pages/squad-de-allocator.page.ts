/*
 * Shows the teams that contain selected members, with a bin button on each that removes those
 * members through SquadsService. The component provides the service itself, so each opened page
 * has its own instance. The list is derived from the count in each entry: with counts of 3, 0 and
 * 1, the first and third teams appear, and with only zeros the whole list is left out. Removing
 * doesn't close the page, so several teams can be handled in a row before the back button informs
 * the opener.
 */
import { Component, computed, inject, input } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { TickedMembersComponent } from '../components/ticked-members.component';
import { labelPurposes } from '../data/label-kinds';
import { SquadsService } from '../data/squads.service';

/** Removes all selected members from a team. */
@Component({
  selector: 'app-squad-de-allocator',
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
          <h1>{{ 'manageClub.membersCenter.squadDeAllocator' | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <h2>{{ 'squads.remove.heading' | translate }}</h2>
      <app-ticked-members />
      @if (teamsWithSelectedMembers().length) {
        <ion-list>
          @for (entry of teamsWithSelectedMembers(); track entry.contactLabel.contactLabelId) {
            <ion-item [style.--padding-start.px]="16 + 20 * entry.depthIndex">
              <app-contact-label-icon slot="start" [contactLabel]="entry.contactLabel" />
              <ion-label class="clip">
                <h3>{{ entry.contactLabel.name }}</h3>
                <p>
                  {{ 'squads.count' | translate: { count: entry.count } }}
                  @for (kind of labelPurposes(entry.contactLabel); track kind) {
                    · {{ 'clubTools.structure.kinds.' + kind | translate }}
                  }
                </p>
              </ion-label>
              <ion-button
                slot="end"
                fill="clear"
                [attr.aria-label]="'squads.removeFrom' | translate: { name: entry.contactLabel.name }"
                (click)="squads.removeSelectedFromTeam(entry.contactLabel)"
              >
                <ion-icon slot="icon-only" name="trash-outline" />
              </ion-button>
            </ion-item>
          }
        </ion-list>
      }
    </ion-content>
  `,
  styles: `
    h2 {
      font: var(--kit-title);
    }
  `,
})
export class SquadDeAllocatorComponent {
  protected readonly squads = inject(SquadsService);
  /**
   * Optional, because the page may be shown outside an IonNav. The injected value is then null,
   * and onCancel() only runs the callback.
   */
  private readonly stack = inject(IonNav, { optional: true });

  /** Called when the page is closed, so that the table can clear its selection. */
  readonly callBack = input<() => unknown>();

  /**
   * Makes the imported function available to the template, which calls it for each listed team.
   */
  protected readonly labelPurposes = labelPurposes;
  /** The teams with at least one of the selected members. */
  protected readonly teamsWithSelectedMembers = computed(() =>
    this.squads.viewContactLabels().filter(({ count }) => count),
  );

  protected async onCancel(): Promise<void> {
    // The order matters: the stack first returns to its root page, and only then is the opener
    // told to clear its selection. If the navigation rejects, the callback isn't called.
    await this.stack?.popToRoot();
    const notifyTable = this.callBack();
    // The input is optional, so an opener that passes no callback is simply not informed.
    notifyTable?.();
  }
}
