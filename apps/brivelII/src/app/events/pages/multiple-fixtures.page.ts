import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRowComponent } from '../components/event-row.component';
import { CompetitionsService } from '../data/competitions.service';
import { EventBatchesService } from '../data/event-batches.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventPickersService } from '../data/event-pickers.service';

/** Creates several matches of a team at once, whose opponents aren't known yet. */
@Component({
  selector: 'app-multiple-fixtures',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, EventRowComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'events.newEvent.oneOrMany.multipleFixtures' | translate" />
    <ion-content>
      <p class="team">
        <app-contact-label-icon [contactLabel]="theTeam()" />
        <b class="clip">{{ theTeam().name }}</b>
      </p>
      <p class="soft">
        {{ 'events.newEvent.multipleFixtures.explain' | translate }}
        @if (edited().firstPromptDuration) {
          {{ 'events.newEvent.multipleFixtures.tells' | translate }}
        }
      </p>
      <ion-list>
        <app-event-row row="dates" [event]="edited()" (click)="selectDates()" />
        <app-event-row row="competition" [event]="edited()" (click)="selectComp()" />
        <app-event-row row="settings" [event]="edited()" (click)="settings()" />
      </ion-list>
      <ion-button fill="clear" (click)="close('one')">{{
        'events.newEvent.multipleFixtures.onlyOne' | translate
      }}</ion-button>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!dates().length || create.running()" (click)="create.run()">{{
          'events.newEvent.multipleFixtures.create' | translate: { count: dates().length }
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .team {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      font: var(--text-name);
    }
  `,
})
export class MultipleFixturesComponent extends ModalScreen<'one' | 'many'> {
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly batches = inject(EventBatchesService);
  private readonly pickers = inject(EventPickersService);

  readonly theTeam = input.required<ContactLabel>();
  readonly event = input.required<EventFixture>();

  protected readonly edited = linkedSignal(() => this.event());
  protected readonly dates = computed(() => this.edited().dates ?? []);
  private readonly competitions = toSignal(inject(CompetitionsService).watchCompetitions);

  protected readonly create = new Task(async () => {
    const [startDate = -1] = this.dates();
    const left = (dates: number[]) => {
      this.change({ dates });
      // All events were created after all.
      if (!dates.length) {
        void this.close();
      }
    };
    const event = { ...this.edited(), startDate };
    const made = await this.batches.createMultiple(event, 'late', left);
    if (made === 'settings') {
      await this.settings();
    }
    if (made !== 'complete') return;

    this.eventUtils.showNewEvent(event);
    await this.close();
  });

  protected async selectDates(): Promise<void> {
    const chosen = await this.pickers.selectDates(this.dates(), true);
    if (chosen?.dates) {
      this.change({ dates: chosen.dates });
    }
  }

  protected async selectComp(): Promise<void> {
    const { contactLabelId } = this.theTeam();
    const ofTeam = this.competitions()?.filter(({ competitionLabels }) =>
      competitionLabels?.some((label) => label.contactLabelId === contactLabelId),
    );
    const competitionId = await this.pickers.selectCompetition(ofTeam ?? [], this.theTeam());
    if (competitionId !== undefined) {
      this.change({ competitionId });
    }
  }

  protected async settings(): Promise<void> {
    const changed = await this.pickers.advancedSettings(this.edited());
    if (changed) {
      this.change(changed);
    }
  }

  private change(fields: Partial<EventFixture>): void {
    this.edited.update((event) => ({ ...event, ...fields }));
  }
}
