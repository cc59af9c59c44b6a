/*
 * Lets a person choose sections and teams with toggles, and passes the resulting list to close.
 * The input fills two sets of ids, one for sections and one for teams, and the toggles change just
 * those sets. The rows come from the contact labels and keep their places while the person edits.
 * On submit, the rows are filtered by both sets, so a team counts only if its section is selected
 * too.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { currentSections, currentTeamsOfSection, type HomeSections, isPublicTeam } from '../data/home-page';

/**
 * Means that no section is expanded. This works as long as no contact label has the id 0, and
 * togglePublic also treats a section id of 0 as absent.
 */
const NO_SECTION_ID = 0;

/** Chooses the sections and teams whose matches are shown on the home page. */
@Component({
  selector: 'app-home-sections',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'website.home.sections' | translate" />
    <ion-content>
      <p class="soft">{{ 'website.home.sectionsMore' | translate }}</p>
      @for (row of sectionRows(); track row.section.contactLabelId) {
        @let id = row.section.contactLabelId;
        @let isOpen = expandedSectionId() === id;
        <div class="card list">
          <div class="line">
            <button
              type="button"
              [disabled]="row.isTeam"
              [attr.aria-expanded]="row.isTeam ? null : isOpen"
              (click)="showSectionItems(id)"
            >
              <app-contact-label-icon [contactLabel]="row.section" />
              <b class="clip">{{ row.section.name }}</b>
              @if (!row.isTeam) {
                <ion-icon size="small" [name]="isOpen ? 'chevron-up' : 'chevron-down'" />
              }
            </button>
            <ion-toggle
              [checked]="selectedSectionIds().has(id)"
              [attr.aria-label]="row.section.name"
              (ionChange)="toggleSection(row.section, $event.detail.checked)"
            />
          </div>
          @if (isOpen) {
            @for (team of row.teams; track team.contactLabelId) {
              <div class="line team">
                <app-contact-label-icon [contactLabel]="team" />
                <span>
                  <b class="clip">{{ team.name }}</b>
                  <span class="soft">{{
                    (isPublic(team) ? 'website.home.public' : 'website.home.notPublic') | translate
                  }}</span>
                </span>
                <ion-toggle
                  [checked]="selectedTeamIds().has(team.contactLabelId)"
                  [attr.aria-label]="team.name"
                  (ionChange)="togglePublic(team, $event.detail.checked)"
                />
              </div>
            } @empty {
              <p class="soft line">{{ 'website.home.noTeamsYet' | translate }}</p>
            }
          }
        </div>
      } @empty {
        @if (labels()) {
          <p>{{ 'website.home.noSectionsYet' | translate }}</p>
        } @else {
          <div class="card" aria-busy="true"><ion-skeleton-text /></div>
        }
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!labels()" (click)="submitDetails()">{{
          'website.saveChanges' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .line {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      min-block-size: 64px;
      padding-inline: var(--space-4);
    }
    .team {
      background: var(--page);
    }
    .line > button,
    .line > span {
      flex: 1;
      min-inline-size: 0;
    }
    .line > button {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      min-block-size: 64px;
      text-align: start;
    }
    .line > button b {
      flex: 1;
    }
    ion-toggle {
      flex: none;
    }
  `,
})
export class HomeSectionsPage extends FormScreen<HomeSections> {
  private readonly language = inject(LanguageService);

  readonly sections = input.required<HomeSections>();

  /**
   * Undefined until the service emits for the first time. The template then shows a skeleton and
   * disables the save button, whereas an empty list shows the text that there are no sections yet.
   */
  protected readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  /** The selected sections come first, in the order that the webmaster has chosen. */
  protected readonly sectionRows = computed(() => {
    const labels = this.labels() ?? [];
    // Reads the input and not selectedSectionIds, so a row doesn't jump to another place when its
    // toggle changes.
    const selectedIds = this.sections().map(({ sectionContactLabelId }) => sectionContactLabelId);
    // With the selected ids [7, 3], section 7 gets position 0, section 3 gets 1 and any other
    // section gets 2. The sort is stable, so sections that aren't selected keep the order of
    // currentSections.
    const positionOf = ({ contactLabelId }: ContactLabel) => {
      const isSelected = selectedIds.includes(contactLabelId);
      return isSelected ? selectedIds.indexOf(contactLabelId) : selectedIds.length;
    };
    // The sort works in place, so currentSections has to return an array that nobody else relies
    // on.
    const sections = currentSections(labels).sort(
      (section, otherSection) => positionOf(section) - positionOf(otherSection),
    );
    return sections.map((section) => ({
      section,
      teams: currentTeamsOfSection(labels, section.contactLabelId),
      isTeam: section.displayTeam,
    }));
  });
  /**
   * A linked signal can be changed by the toggles, but starts again from the input when that
   * changes.
   */
  protected readonly selectedSectionIds = linkedSignal<ReadonlySet<number>>(
    () => new Set(this.sections().map(({ sectionContactLabelId }) => sectionContactLabelId)),
  );
  /**
   * One set holds the teams of all sections, so a team that is listed under two sections is on or
   * off in both.
   */
  protected readonly selectedTeamIds = linkedSignal<ReadonlySet<number>>(
    () => new Set(this.sections().flatMap(({ teamContactLabelIds }) => teamContactLabelIds)),
  );
  /**
   * Becomes true at the first toggle and stays true, even if the person restores the earlier
   * choice.
   */
  protected readonly hasChanges = signal(false);
  /**
   * Holds a single id, so opening one section closes the one that was open.
   */
  protected readonly expandedSectionId = signal(NO_SECTION_ID);
  protected readonly isPublic = isPublicTeam;

  /** Expands a section to show its teams. If it is expanded already, it is collapsed. */
  protected showSectionItems(sectionId: number): void {
    const isExpanded = this.expandedSectionId() === sectionId;
    this.expandedSectionId.set(isExpanded ? NO_SECTION_ID : sectionId);
  }

  /**
   * Switches a section on or off. If none of its teams is selected yet, it is expanded, so that the person can choose
   * some.
   */
  protected toggleSection(section: ContactLabel, isOn: boolean): void {
    const { contactLabelId: sectionId, displayTeam: isTeam } = section;
    // Switching a section off leaves its teams in selectedTeamIds. They are left out on submit,
    // and come back if the section is switched on again.
    this.hasChanges.set(true);
    this.selectSection(sectionId, isOn);
    // The row of such a section can't be expanded, so its one toggle has to change both sets. The
    // section is selected before this call, because togglePublic may have to undo that when the
    // person refuses.
    if (isTeam) {
      void this.togglePublic(section, isOn);
      return;
    }

    const row = this.sectionRows().find((otherRow) => otherRow.section.contactLabelId === sectionId);
    const hasSelectedTeam = !!row?.teams.some((team) => this.selectedTeamIds().has(team.contactLabelId));
    if (isOn && !hasSelectedTeam) {
      this.expandedSectionId.set(sectionId);
    }
  }

  /** Selects a team or removes it from the selection. The app asks first if the team has no public page. */
  protected async togglePublic(team: ContactLabel, isOn: boolean): Promise<void> {
    // The section is looked up before the dialog opens. The lookup compares objects, so new labels
    // that arrive during the dialog could make it fail afterwards.
    const teamId = team.contactLabelId;
    const row = this.sectionRows().find(({ teams }) => teams.includes(team));
    const sectionId = row?.section.contactLabelId;
    this.hasChanges.set(true);
    // The team is selected before the question is asked. A refusal then changes the signal from on
    // to off, which moves the toggle back. If the signal stayed off all the time, the binding
    // would see no change and the toggle would remain on.
    this.selectTeam(teamId, isOn);
    // The section stays selected, even if this was its last team. It is then submitted with an
    // empty list of teams.
    if (!isOn) return;

    if (!isPublicTeam(team)) {
      const isSure = await this.confirmHiddenTeam(team.name);
      if (!isSure) {
        // A refusal takes back the team alone. Its section keeps its state, because it may contain
        // other selected teams, unless the team and the section are the same label.
        this.selectTeam(teamId, false);
        // A team without a section is its own section.
        if (sectionId === teamId) {
          this.selectSection(teamId, false);
        }
        return;
      }
    }
    // Selecting a team also selects its section, because submitDetails skips the teams of a
    // section that is off.
    if (sectionId) {
      this.selectSection(sectionId, true);
    }
  }

  private confirmHiddenTeam(teamName: string): Promise<boolean> {
    // The question is translated here because the name of the team must be filled in, while the
    // header is passed as a key.
    const question = this.language.text('website.home.notPublicSure', { name: teamName });
    return this.alerts.confirm('website.home.notPublicHeader', question);
  }

  private selectSection(sectionId: number, isSelected: boolean): void {
    this.selectedSectionIds.update((ids) => addOrRemoveId(ids, sectionId, isSelected));
  }

  private selectTeam(teamId: number, isSelected: boolean): void {
    this.selectedTeamIds.update((ids) => addOrRemoveId(ids, teamId, isSelected));
  }

  protected async submitDetails(): Promise<void> {
    // Going through the rows sets the order of the result and drops ids that no longer have a row.
    // If the input was [7, 3] and the person switches 7 off and 9 on, the result is 3, then 9.
    const selectedRows = this.sectionRows().filter(({ section }) =>
      this.selectedSectionIds().has(section.contactLabelId),
    );
    const selectedSections = selectedRows.map(({ section, teams }) => {
      const teamIds = teams.map(({ contactLabelId }) => contactLabelId);
      return {
        sectionContactLabelId: section.contactLabelId,
        teamContactLabelIds: teamIds.filter((teamId) => this.selectedTeamIds().has(teamId)),
      };
    });
    await this.close(selectedSections);
  }
}

function addOrRemoveId(ids: ReadonlySet<number>, id: number, isAdded: boolean): ReadonlySet<number> {
  // Signals compare by reference, so a changed copy is needed: adding to the same set would not
  // update the template. Adding an id twice or removing an absent one leaves the contents equal.
  const changedIds = new Set(ids);
  if (isAdded) {
    changedIds.add(id);
  } else {
    changedIds.delete(id);
  }
  return changedIds;
}
