/*
 * Lists the teams in sections and opens a team's page on a tap. The entries come from a service
 * stream, are turned into sections by a computed signal, and reach the template from there. If
 * there are no sections, the template looks at the raw entries to tell "still loading" from
 * "nothing found", so both signals are needed. The block for club admins sits outside the list and
 * depends on the rights alone, so it can show while the teams are still loading.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubTeamsService } from '@app/club/data/club-teams.service';
import { TeamPagesService } from '@app/club/data/team-pages.service';
import { RightsService } from '@app/session/data/rights.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { groupIntoSections } from '../data/team-sections';

/** The person's teams and groups, followed by those of their children and then by all teams of the club. */
@Component({
  selector: 'app-teams-list',
  imports: [
    ionic,
    ContactLabelIconComponent,
    DependantInEventComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  template: `
    <ion-header>
      <app-standard-header defaultHref="/app/club" [title]="'Teams' | translate" [backButton]="true" />
    </ion-header>
    <ion-content>
      @for (section of sections(); track $index) {
        <section>
          @if (section.theContact; as contact) {
            <app-dependant-in-event [contact]="contact" />
          } @else if (section.label) {
            <h2 class="head">{{ section.label | translate }}</h2>
          }
          <ion-list>
            @for (team of section.teams; track team.contactLabelId) {
              <ion-item button [detail]="true" (click)="pages.openTeam(team)">
                <app-contact-label-icon slot="start" [contactLabel]="team" />
                <ion-label>{{ team.name }}</ion-label>
              </ion-item>
            }
          </ion-list>
        </section>
      } @empty {
        @if (entries()) {
          <div class="card empty">
            <h2>{{ 'teamsPage.none' | translate }}</h2>
          </div>
        } @else {
          <ion-list aria-busy="true">
            @for (row of [1, 2, 3]; track row) {
              <ion-item
                ><ion-label><ion-skeleton-text /></ion-label
              ></ion-item>
            }
          </ion-list>
        }
      }
      @if (isAdmin()) {
        <section>
          <h2 class="head">{{ 'teamsPage.clubAdminsOnly' | translate }}</h2>
          <ion-list>
            <ion-item button [detail]="true" (click)="pages.openAllTeams()">
              <ion-label>{{ 'teamsPage.allTeamsGroups' | translate }}</ion-label>
            </ion-item>
          </ion-list>
        </section>
      }
    </ion-content>
  `,
  styles: `
    ion-list {
      margin-block-start: var(--space-3);
    }
  `,
})
export class TeamsListComponent {
  /**
   * This is a signal, so the admin block appears or goes away if the rights change while the page
   * is open.
   */
  private readonly rights = inject(RightsService).rights;
  /**
   * Protected, because the template calls it directly when a team or the "all teams" row is
   * tapped.
   */
  protected readonly pages = inject(TeamPagesService);

  /** The club. Only set if the page opens beside the club's dashboard. */
  readonly currentClub = input<ClubRecord>();

  /**
   * Undefined until the stream emits for the first time, which makes the template show three
   * skeleton rows. An empty array is truthy, so it leads to the "none" card instead. An initial
   * value of [] here would show that card during loading.
   */
  protected readonly entries = toSignal(inject(ClubTeamsService).teams);
  /**
   * The fallback to [] only spares the grouping from undefined. It hides the loading state, so use
   * `entries` to check for that.
   */
  protected readonly sections = computed(() => groupIntoSections(this.entries() ?? []));
  protected readonly isAdmin = computed(() => this.rights().clubAdmin);
}
