import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { calendarOutline, settingsOutline, trophyOutline } from 'ionicons/icons';
import { CompetitionsService } from '../data/competitions.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';

/** Many matches of a team at once: their opponents are known later. */
@Component({
  selector: 'app-multiple-fixtures',
  imports: [
    ContactLabelIconComponent,
    DateTimePipe,
    IonButton,
    IonContent,
    IonFooter,
    IonIcon,
    IonItem,
    IonLabel,
    IonList,
    IonSpinner,
    IonToolbar,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  template: `
    <app-vimbly-header
      [otherTitle]="'events.newEvent.oneOrMany.multipleFixtures' | translate"
      [swipeClose]="false"
    />
    <ion-content>
      <p class="team">
        <app-contact-label-icon [contactLabel]="theTeam()" />
        <b class="clip">{{ theTeam().name }}</b>
      </p>
      <p class="soft">{{ 'events.newEvent.multipleFixtures.explain' | translate }}</p>
      <ion-list>
        <ion-item button (click)="selectDates()">
          <ion-icon slot="start" name="calendar-outline" />
          <ion-label>
            <p>{{ 'events.editEvent.date' | translate }}</p>
            <h3>
              @if (dates()[0]; as first) {
                {{ first | dateTime: 'toFormat' : 'cccc d LLL' }}
                @if (dates().length > 1) {
                  {{ 'events.newEvent.multipleFixtures.andMore' | translate: { count: dates().length - 1 } }}
                }
              } @else {
                {{ 'events.newEvent.multipleFixtures.selectDates' | translate }}
              }
            </h3>
          </ion-label>
        </ion-item>
        <ion-item button (click)="selectComp()">
          <ion-icon slot="start" name="trophy-outline" />
          <ion-label>
            <p>{{ 'events.newEvent.multipleFixtures.competition' | translate }}</p>
            <h3>
              @if (edited().competitionId < 1) {
                {{ 'events.newEvent.multipleFixtures.friendly' | translate }}
              } @else if (competition(); as title) {
                {{ title }}
              } @else {
                <ion-spinner name="dots" />
              }
            </h3>
          </ion-label>
        </ion-item>
        <ion-item button (click)="settings()">
          <ion-icon slot="start" name="settings-outline" />
          <ion-label>
            <h3>{{ 'events.settings.heading' | translate }}</h3>
            <p>{{ 'events.editEvent.settingsExplain' | translate }}</p>
          </ion-label>
        </ion-item>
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
  private readonly utils = inject(EventFixtureUtilsService);

  readonly theTeam = input.required<ContactLabel>();
  readonly event = input.required<EventFixture>();

  protected readonly edited = linkedSignal(() => this.event());
  protected readonly dates = computed(() => this.edited().dates ?? []);
  private readonly competitions = toSignal(inject(CompetitionsService).watchCompetitions);
  protected readonly competition = computed(() => {
    const { competitionId: chosen } = this.edited();
    return this.competitions()?.find(({ competitionId }) => competitionId === chosen)?.title;
  });

  protected readonly create = new Task(async () => {
    const [startDate = -1] = this.dates();
    const made = await this.utils.createMultiple({ ...this.edited(), startDate });
    if (made === 'settings') await this.settings();
    if (made === 'complete') await this.close();
  });

  constructor() {
    super();
    addIcons({ calendarOutline, settingsOutline, trophyOutline });
  }

  protected async selectDates(): Promise<void> {
    const chosen = await this.utils.selectDates(this.dates(), true);
    if (chosen?.dates) this.change({ dates: chosen.dates });
  }

  protected async selectComp(): Promise<void> {
    const { contactLabelId } = this.theTeam();
    const ofTeam = this.competitions()?.filter(({ competitionLabels }) =>
      competitionLabels?.some((label) => label.contactLabelId === contactLabelId),
    );
    const competitionId = await this.utils.selectCompetition(ofTeam ?? [], this.theTeam());
    if (competitionId !== undefined) this.change({ competitionId });
  }

  protected async settings(): Promise<void> {
    const changed = await this.utils.advancedSettings(this.edited());
    if (changed) this.change(changed);
  }

  private change(fields: Partial<EventFixture>): void {
    this.edited.update((event) => ({ ...event, ...fields }));
  }
}
