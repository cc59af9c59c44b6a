/*
 * Offers the actions for one achievement as buttons and closes the modal with the tapped one. The
 * achievement's type and the platform go into one computed list of options, from which both the
 * button for the page and the help buttons are derived. The result has two forms: the plain text
 * 'takeMe', or an object with the topic under `learn`.
 */
import { Component, computed, inject, input } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { achievementOptions } from '../data/achievements.service';
import type { AchievementChoice } from '../home.screens';

/** The options for an achievement. Closes with the choice. */
@Component({
  selector: 'app-achievement-options',
  imports: [ionic, TranslatePipe],
  template: `
    <h2>{{ 'achievements.' + type() | translate }}</h2>
    @if (canOpenPage()) {
      <ion-button expand="block" size="small" fill="outline" (click)="close('takeMe')">
        {{ 'achievements.takeMe' | translate }}
      </ion-button>
    }
    @for (topic of helpTopics(); track topic) {
      <ion-button expand="block" size="small" fill="outline" (click)="close({ learn: topic })">
        {{ 'achievements.learn.' + topic | translate }}
      </ion-button>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-2);
      padding: var(--space-4);
    }
    h2 {
      font: var(--kit-title);
      text-align: center;
    }
  `,
})
export class AchievementOptionsComponent extends ModalScreen<AchievementChoice> {
  private readonly isNative = inject(PlatformService).isNative;

  readonly type = input.required<string>();
  /**
   * The required input has no value while the fields are initialized, so it is read inside
   * `computed`, which runs later.
   */
  private readonly options = computed(() => achievementOptions(this.type(), this.isNative));
  protected readonly canOpenPage = computed(() => this.options().includes('takeMe'));
  /**
   * Whatever isn't 'takeMe' counts as a help topic, so a new option needs a text under
   * 'achievements.learn.' too.
   */
  protected readonly helpTopics = computed(() => this.options().filter((option) => option !== 'takeMe'));
}
