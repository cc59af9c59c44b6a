import { Component, computed, input, linkedSignal, signal } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** Up to this number of teams, there is no search field. */
const FEW = 8;

@Component({
  selector: 'app-choose-teams',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="title() | translate" />
    <ion-content>
      @if (myTeams().length > few) {
        <ion-searchbar
          [placeholder]="'chooseTeam.search' | translate"
          (ionInput)="typed.set($event.detail.value ?? '')"
        />
      }
      <ion-list>
        @for (team of shown(); track team.contactLabelId) {
          <ion-item
            [button]="isPickable(team) && !selectMultiple()"
            [style.--padding-start.px]="16 + 20 * (depths().get(team.contactLabelId) ?? 0)"
            [detail]="isPickable(team) && !selectMultiple()"
            (click)="pick(team)"
          >
            <app-contact-label-icon slot="start" [contactLabel]="team" />
            @if (selectMultiple() && isPickable(team)) {
              <ion-checkbox
                [checked]="chosen().has(team.contactLabelId)"
                (click)="$event.stopPropagation()"
                (ionChange)="pick(team)"
                >{{ team.name }}</ion-checkbox
              >
            } @else {
              <ion-label class="clip" [class.soft]="!isPickable(team)">{{ team.name }}</ion-label>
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
            [disabled]="(!chosen().size && !allowNone()) || hasOldDeletedGroups()"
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
  readonly allowNone = input(false);
  /**
   * True if some of the teams that were chosen before have been deleted. They have to be removed on the previous page
   * first.
   */
  readonly hasOldDeletedGroups = input(false);
  readonly title = input('chooseTeam.title');

  protected readonly few = FEW;
  protected readonly typed = signal('');
  /** How deep each team is indented. */
  protected readonly depths = computed(() => {
    const depths = new Map<number, number>();
    for (const { contactLabelId, parentContactLabelId } of this.myTeams()) {
      depths.set(contactLabelId, (depths.get(parentContactLabelId) ?? -1) + 1);
    }
    return depths;
  });
  protected readonly chosen = linkedSignal(() => new Set(this.selectedTeams()));
  /** The list without groups that can't be chosen and contain nothing that can. */
  private readonly offered = computed(() => {
    const teams = this.myTeams();
    const parents = new Set<number>();
    for (const team of teams.filter((one) => this.isPickable(one))) {
      let above = team.parentContactLabelId;
      while (above > 0 && !parents.has(above)) {
        parents.add(above);
        above = teams.find(({ contactLabelId }) => contactLabelId === above)?.parentContactLabelId ?? 0;
      }
    }
    return teams.filter((team) => this.isPickable(team) || parents.has(team.contactLabelId));
  });
  protected readonly shown = computed(() => {
    const wanted = normaliseForSearch(this.typed().trim());
    return this.offered().filter(({ name }) => normaliseForSearch(name).includes(wanted));
  });

  protected isPickable({ displayTeam }: ContactLabel): boolean {
    return this.allSections() || !!displayTeam;
  }

  protected pick(team: ContactLabel): void {
    if (!this.isPickable(team)) return;
    if (!this.selectMultiple()) return void this.close([team]);
    const chosen = new Set(this.chosen());
    if (!chosen.delete(team.contactLabelId)) {
      chosen.add(team.contactLabelId);
    }
    this.chosen.set(chosen);
  }

  protected done(): void {
    void this.close(this.myTeams().filter(({ contactLabelId }) => this.chosen().has(contactLabelId)));
  }
}
