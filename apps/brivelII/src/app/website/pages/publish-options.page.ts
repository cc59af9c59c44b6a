/*
 * Offers the ways to publish the website and closes with the chosen one, leaving the publishing
 * itself to the caller. The inputs decide which choices appear and what they show. The template
 * relies on the names: choices that start with "publish" are disabled while publishing is running,
 * and those that start with "publishEdited" carry the badge with the number of due pages.
 */
import { Component, computed, inject, input } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { NoAddressComponent } from '../components/no-address.component';
import type { PublishChoice } from '../data/publish.service';

/** With more titles, the other options would be too far down to be noticed. */
const MAX_SHOWN_TITLES = 5;

/** The menu with the options to publish the website. */
@Component({
  selector: 'app-publish-options-menu',
  imports: [ionic, NoAddressComponent, TranslatePipe],
  template: `
    <ion-content>
      <app-no-address class="onTop" />
      <ion-list>
        @for (choice of choices(); track choice) {
          <ion-item
            button
            [detail]="false"
            [disabled]="currentlyPublishing() && choice.startsWith('publish')"
            (click)="close(choice)"
          >
            <ion-label>
              <h3>{{ 'website.publish.' + choice | translate }}</h3>
              @if (developerChoices.includes(choice)) {
                <span class="chip">{{ 'website.publish.devOnly' | translate }}</span>
              }
              @if (choice.startsWith('publish') && !developerChoices.includes(choice)) {
                <p>{{ 'website.publish.about.' + choice | translate }}</p>
              }
              @if (choice === 'publishEdited') {
                @for (title of shownTitles(); track title) {
                  <p>• {{ title }}</p>
                }
                @if (changedTitles().length - shownTitles().length; as hiddenCount) {
                  <p>{{ 'website.publish.more' | translate: { count: hiddenCount } }}</p>
                }
              }
            </ion-label>
            @if (publishDueCount() && choice.startsWith('publishEdited')) {
              <ion-badge slot="end">{{ publishDueCount() }}</ion-badge>
            }
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class PublishOptionsMenuComponent extends ModalScreen<PublishChoice> {
  private readonly language = inject(LanguageService);

  /**
   * Zero hides the badge, because the template tests the number itself.
   */
  readonly publishDueCount = input.required<number>();
  /** What would be published, because another webmaster may have changed it. */
  readonly changedTitles = input.required<string[]>();
  readonly publishedOnce = input.required<boolean>();
  /**
   * Disables only the choices whose name starts with "publish", so 'routesConfig' and 'staging'
   * can still be selected.
   */
  readonly currentlyPublishing = input.required<boolean>();
  readonly ifDev = input.required<boolean>();

  /**
   * Cuts the list before translating it. With 8 changed titles, 5 are shown and the template
   * counts 3 as hidden. With 5 or fewer the difference is 0, so that line is left out.
   */
  protected readonly shownTitles = computed(() =>
    this.changedTitles()
      .slice(0, MAX_SHOWN_TITLES)
      .map((title) => this.language.text(title)),
  );
  /**
   * Also used by the template to add the developer label and leave out the description. It must be
   * declared before anything reads choices.
   */
  protected readonly developerChoices: PublishChoice[] = ['routesConfig', 'publishAllFast'];
  protected readonly choices = computed((): PublishChoice[] => {
    // A new array for each calculation, so unshift and push below cannot add the same choice
    // twice.
    const choices: PublishChoice[] = [
      'publishEdited',
      'publishEditedBackground',
      'publishAll',
      'publishAllBackground',
    ];
    if (this.ifDev()) {
      // Spreading keeps the order, so 'routesConfig' comes first, then 'publishAllFast', then the
      // normal choices.
      choices.unshift(...this.developerChoices);
    }
    if (this.publishedOnce()) {
      choices.push('staging');
    }
    return choices;
  });
}
