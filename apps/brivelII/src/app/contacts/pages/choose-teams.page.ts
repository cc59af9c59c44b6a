/*
 * Lets somebody pick one or several teams from a list that is indented like a tree. The labels
 * pass through computed signals: first those that can't be chosen and have no choosable team below
 * them are dropped, then the search text narrows the rest. With a single choice, a click closes
 * the modal at once. With several, clicks change a set of ids, and the button in the footer turns
 * that set back into labels.
 */
import { Component, computed, input, linkedSignal, signal } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { labelsById } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** Up to this number of teams, there is no search field. */
const MAX_TEAMS_WITHOUT_SEARCH = 8;

@Component({
  selector: 'app-choose-teams',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="title() | translate" />
    <ion-content>
      @if (myTeams().length > maxTeamsWithoutSearch) {
        <ion-searchbar
          [placeholder]="'chooseTeam.search' | translate"
          (ionInput)="searchText.set($event.detail.value ?? '')"
        />
      }
      <ion-list>
        @for (team of visibleTeams(); track team.contactLabelId) {
          <ion-item
            [button]="isSelectable(team) && !selectMultiple()"
            [style.--padding-start.px]="16 + 20 * (indentLevels().get(team.contactLabelId) ?? 0)"
            [detail]="isSelectable(team) && !selectMultiple()"
            (click)="selectTeam(team)"
          >
            <app-contact-label-icon slot="start" [contactLabel]="team" />
            @if (selectMultiple() && isSelectable(team)) {
              <ion-checkbox
                [checked]="selectedTeamIds().has(team.contactLabelId)"
                (click)="$event.stopPropagation()"
                (ionChange)="selectTeam(team)"
                >{{ team.name }}</ion-checkbox
              >
            } @else {
              <ion-label class="clip" [class.soft]="!isSelectable(team)">{{ team.name }}</ion-label>
            }
          </ion-item>
        }
      </ion-list>
    </ion-content>
    @if (selectMultiple()) {
      <ion-footer>
        <ion-toolbar>
          @if (hasOldDeletedGroups()) {
            <p class="soft gone">{{ 'chooseTeam.deleted' | translate }}</p>
          }
          <ion-button
            expand="block"
            [disabled]="(!selectedTeamIds().size && !allowNone()) || hasOldDeletedGroups()"
            (click)="done()"
          >
            {{ 'chooseTeam.done' | translate }}
          </ion-button>
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    .gone {
      padding: var(--space-2) var(--space-4);
    }
  `,
})
export class ChooseTeamsComponent extends ModalScreen<ContactLabel[]> {
  readonly myTeams = input.required<ContactLabel[]>();
  readonly selectMultiple = input(false);
  /** Whether groups and sections can be chosen, too. */
  readonly allSections = input(false);
  /** The ids of the teams that were chosen before. */
  readonly selectedTeams = input<number[]>([]);
  /**
   * Whether the button in the footer works with nothing selected, so that the result can be an
   * empty array.
   */
  readonly allowNone = input(false);
  /** True if a team that was chosen before has been deleted. The person must first remove it on the previous page. */
  readonly hasOldDeletedGroups = input(false);
  /**
   * A translation key, not the finished text: the template translates it.
   */
  readonly title = input('chooseTeam.title');

  protected readonly maxTeamsWithoutSearch = MAX_TEAMS_WITHOUT_SEARCH;
  protected readonly searchText = signal('');
  /** How many steps each team is indented, by its id. */
  protected readonly indentLevels = computed(() => {
    // Needs each parent to come before its children in `myTeams`, because a parent that hasn't
    // been seen yet counts as -1, which puts the child at level 0. For example, label 1 without a
    // parent, 5 under 1 and 9 under 5 get the levels 0, 1 and 2, so the template pads them by 16,
    // 36 and 56 pixels.
    const levels = new Map<number, number>();
    for (const { contactLabelId, parentContactLabelId } of this.myTeams()) {
      const parentLevel = levels.get(parentContactLabelId) ?? -1;
      levels.set(contactLabelId, parentLevel + 1);
    }
    return levels;
  });
  /**
   * Starts from the earlier choice and can then be changed here. If the input changes, the set is
   * built anew and clicks made so far are lost.
   */
  protected readonly selectedTeamIds = linkedSignal(() => new Set(this.selectedTeams()));
  /** The teams that can be chosen, and the groups above them. */
  private readonly selectableTeams = computed(() => {
    const teams = this.myTeams();
    const parentIds = this.findParentIds(teams);
    return teams.filter((team) => this.isSelectable(team) || parentIds.has(team.contactLabelId));
  });
  /**
   * Compares names only, so a group can vanish while a team below it still matches. The indents
   * come from the full list and stay the same during a search.
   */
  protected readonly visibleTeams = computed(() => {
    const searchText = normaliseForSearch(this.searchText().trim());
    return this.selectableTeams().filter(({ name }) => normaliseForSearch(name).includes(searchText));
  });

  /** Returns the ids of all groups above a team that can be chosen. */
  private findParentIds(teams: ContactLabel[]): Set<number> {
    const teamsById = labelsById(teams);
    const parentIds = new Set<number>();
    for (const team of teams) {
      if (!this.isSelectable(team)) continue;

      let parentId = team.parentContactLabelId;
      // Stops at a group that is already in the set, since an earlier walk has added everything
      // above it. If teams 9 and 10 are both in group 5 under section 1, team 9 adds 5 and 1, and
      // team 10 stops at 5. This also ends the walk if labels point at each other in a circle.
      while (parentId > 0 && !parentIds.has(parentId)) {
        parentIds.add(parentId);
        // A parent that isn't in the list has no known parent of its own, so 0 ends the walk
        // there.
        parentId = teamsById.get(parentId)?.parentContactLabelId ?? 0;
      }
    }
    return parentIds;
  }

  protected isSelectable({ displayTeam }: ContactLabel): boolean {
    return this.allSections() || !!displayTeam;
  }

  /** Selects or deselects a team. If only one can be chosen, closes the page. */
  protected selectTeam(team: ContactLabel): void {
    // The template binds the click on every row, including groups that are shown only as headings
    // for their teams.
    if (!this.isSelectable(team)) return;
    if (!this.selectMultiple()) {
      void this.close([team]);
      return;
    }

    // Works on a copy, because a signal that is set to the same Set object wouldn't notify its
    // readers.
    const ids = new Set(this.selectedTeamIds());
    // `delete` returns true only if the id was in the set, so one call both deselects and tells
    // whether to add.
    const wasSelected = ids.delete(team.contactLabelId);
    if (!wasSelected) {
      ids.add(team.contactLabelId);
    }
    this.selectedTeamIds.set(ids);
  }

  protected done(): void {
    const selectedIds = this.selectedTeamIds();
    // Filters the full list, so teams hidden by the search are included, and the result has the
    // order of `myTeams`, not of the clicks. Ids without a label in that list drop out.
    void this.close(this.myTeams().filter(({ contactLabelId }) => selectedIds.has(contactLabelId)));
  }
}
