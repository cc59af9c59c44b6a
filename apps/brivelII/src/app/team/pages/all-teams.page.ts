/*
 * Shows the club's contact labels of the current season as a list that is grouped by section. The
 * labels arrive as a stream, become a signal, and are turned into sections by one computed value
 * that the template loops over. A tap on a label is handed to the team pages service. The button
 * at the bottom leads to the team editor and appears only with the right to set up the club.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TeamPagesService } from '@app/club/data/team-pages.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { buildLabelTree, flattenLabels } from '@app/contacts/data/label-tree';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isInCurrentSeason } from '@common/members';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** All teams and groups of the club, below the headings of their sections. Only for administrators. */
@Component({
  selector: 'app-all-teams',
  imports: [ionic, ContactLabelIconComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header
        defaultHref="/app/club/teams"
        [title]="'teamsPage.allTeamsGroups' | translate"
        [backButton]="true"
      />
    </ion-header>
    <ion-content>
      @for (section of sections(); track section.id) {
        <section>
          @if (section.name) {
            <h2 class="head">{{ section.name }}</h2>
          }
          <ion-list>
            @for (label of section.labels; track label.contactLabelId) {
              <ion-item button [detail]="true" (click)="pages.openTeam(label)">
                <app-contact-label-icon slot="start" [contactLabel]="label" />
                <ion-label>{{ label.name }}</ion-label>
              </ion-item>
            }
          </ion-list>
        </section>
      } @empty {
        @if (labels()) {
          <div class="card empty">
            <h2>{{ 'teamsPage.none' | translate }}</h2>
          </div>
        } @else {
          <div class="card" aria-busy="true"><ion-skeleton-text /><ion-skeleton-text /></div>
        }
      }
      @if (rights().canSetUpClub) {
        <ion-button expand="block" fill="outline" (click)="openTeamEditor()">
          <ion-icon slot="start" name="create-outline" />
          {{ 'teamsPage.edit' | translate }}
        </ion-button>
      }
    </ion-content>
  `,
  styles: `
    ion-list {
      margin-block-start: var(--space-3);
    }
  `,
})
export class AllTeamsPage {
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  protected readonly pages = inject(TeamPagesService);
  protected readonly rights = inject(RightsService).rights;

  /**
   * Undefined until the first labels arrive. The template relies on this when there are no
   * sections: undefined shows the skeleton, while a loaded list, even an empty one, shows the
   * message that there are no teams.
   */
  protected readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  /** The club's sections with their teams. Teams without a section come first. */
  protected readonly sections = computed(() => {
    // The season filter runs before the tree is built, so labels of other seasons can't become
    // sections or children.
    const currentLabels = (this.labels() ?? []).filter(isInCurrentSeason);
    const { roots } = buildLabelTree(currentLabels);
    // Looks at the top level only: a root without children is listed as a team, and a root with
    // children becomes a section.
    const labelsWithoutSection = roots.filter(({ childLabels }) => !childLabels?.length);
    const sectionRoots = roots.filter(({ childLabels }) => childLabels?.length);
    const sections = sectionRoots.map((root) => ({
      id: root.contactLabelId,
      name: root.name,
      labels: flattenLabels([root]),
    }));
    if (!labelsWithoutSection.length) return sections;

    // This group has no root label to take an id from, so it gets 0 as its key for the template's
    // track expression. With a root A that has no children and a root B that has some, the result
    // is group 0 with A, then the section of B.
    return [{ id: 0, name: '', labels: labelsWithoutSection }, ...sections];
  });

  /** Opens the page on which teams are added, renamed and sorted. */
  protected async openTeamEditor(): Promise<void> {
    const editorPath = this.resolution.isMobileResolution ? 'editTeams' : 'md/editTeams';
    await this.navigation.navigateForward(`/app/manage/${editorPath}`);
  }
}
