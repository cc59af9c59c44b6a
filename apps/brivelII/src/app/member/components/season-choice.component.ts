/*
 * Offers three answers as radio buttons and keeps no copy of the chosen one: the selection is
 * computed from the contact's address and the season id. A new selection runs `saveAnswer`, which
 * passes it to the profile service and then sets the radio group to whatever `currentAnswer`
 * gives. The buttons are disabled while that task runs. The title is loaded separately, so the
 * question can be answered before its name appears.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { Contact } from '@common/wire/contacts';
import type { RadioGroupCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { type OptInStatus, seasonOptInStatus } from '../data/member-page';
import { MemberProfileService } from '../data/member-profile.service';

/** Shows and changes whether a member will take part in the season about which the club is asking. */
@Component({
  selector: 'app-season-choice',
  imports: [ionic, TranslatePipe],
  template: `
    <header>
      <strong>{{ title() }}</strong>
      <ion-button
        fill="clear"
        [attr.aria-label]="'contactDetail.season.explain' | translate"
        (click)="showExplanation($event)"
      >
        <ion-icon slot="icon-only" name="information-circle-outline" />
      </ion-button>
    </header>
    <ion-radio-group
      [value]="currentAnswer()"
      [attr.aria-label]="title()"
      (ionChange)="saveAnswer.run($event)"
    >
      @for (answer of answers; track answer) {
        <ion-radio justify="start" labelPlacement="end" [value]="answer" [disabled]="saveAnswer.running()">
          {{ 'contactDetail.season.' + answer | translate }}
        </ion-radio>
      }
    </ion-radio-group>
  `,
  styleUrl: './season-choice.component.css',
})
export class SeasonChoiceComponent {
  private readonly profiles = inject(MemberProfileService);
  private readonly products = inject(ClubProductsService);
  private readonly moreInfo = inject(MoreInfoService);

  readonly contact = input.required<Contact>();
  readonly seasonId = input.required<number>();

  /**
   * Each value is also the end of a translation key, so '-1' is labelled by
   * `contactDetail.season.-1`.
   */
  protected readonly answers: OptInStatus[] = ['false', '-1', 'true'];
  protected readonly currentAnswer = computed(() =>
    seasonOptInStatus(this.contact().address, this.seasonId()),
  );
  /**
   * The loader has no params, so a new `seasonId` doesn't load the list again. `title` just
   * searches it for the other id.
   */
  private readonly seasons = resource({ loader: () => this.products.getAllClubSeasons() });
  /** The season's name. It is empty until the seasons are loaded. */
  protected readonly title = computed(() => {
    // `hasValue()` has to come first, because reading `value()` after a failed load throws.
    const seasons = this.seasons.hasValue() && this.seasons.value();
    if (!seasons) return '';

    const season = seasons.find(({ clubSeasonId }) => clubSeasonId === this.seasonId());
    return season?.title || '';
  });

  protected readonly saveAnswer = new Task(async (event: RadioGroupCustomEvent<OptInStatus>) => {
    // The element is needed because its `value` binding only writes when `currentAnswer` changes.
    // If the answer is '-1' and saving 'true' fails, the binding still has '-1' and would leave
    // 'true' selected.
    const radioGroup = event.target;
    const newAnswer = event.detail.value;
    try {
      await this.profiles.changeSeasonOptInStatus(this.contact(), newAnswer, this.seasonId());
    } finally {
      // If the answer couldn't be saved, this shows the old one again.
      radioGroup.value = this.currentAnswer();
    }
  });

  protected showExplanation(event: Event): void {
    event.stopPropagation();
    void this.moreInfo.moreInfo(event, {
      heading: 'contactDetail.season.heading',
      message: 'contactDetail.season.meaning',
    });
  }
}
