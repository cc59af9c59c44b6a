import { computed, Directive, inject, input, signal, type WritableSignal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalScreen } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPostType, VimblySection } from '@common/wire/vimbly';
import {
  createTemporaryPost,
  defaultDesignChoice,
  sportNameKey,
  withOrdinalSuffix,
  type DesignChoice,
  type DesignColours,
} from './first-templates';
import { RenderModificationsService } from './render-modifications.service';
import { clubColours } from './vimbly-builder.service';
import { VimblyService } from './vimbly.service';

/**
 * The base class for the pages of the first templates. It stores the person's texts and choices on the device for each
 * club.
 */
@Directive()
export abstract class FirstTemplateScreen<Words extends { dateSuffix: boolean }> extends ModalScreen<void> {
  protected readonly dates = inject(DateTimeService);
  protected readonly language = inject(LanguageService);
  private readonly renderer = inject(RenderModificationsService);
  private readonly vimbly = inject(VimblyService);

  readonly currentClub = input.required<ClubRecord>();
  readonly webColours = input<DesignColours>();

  private isRestored = false;
  protected abstract readonly texts: WritableSignal<Words>;
  protected readonly designChoice = signal(defaultDesignChoice);
  protected readonly sportName = computed(() =>
    this.language.text(sportNameKey(this.currentClub().sportCodeId)).toUpperCase(),
  );

  /** The page's own fields to store on the device. */
  protected abstract getFieldsToStore(): Record<string, unknown>;

  protected changeTexts(change: Record<string, string | boolean>): void {
    this.texts.update((words) => ({ ...words, ...change }));
    this.backUp();
  }

  protected changeDesign(choice: DesignChoice): void {
    this.designChoice.set(choice);
    this.backUp();
  }

  protected backUp(): void {
    // Saving before the stored fields are loaded would overwrite them.
    if (!this.isRestored) return;
    const fields = { ...this.getFieldsToStore(), playMode: this.designChoice().playMode };
    void this.vimbly.backUpLocalFields(fields, this.currentClub().dravoVoucherId);
  }

  /** Loads and returns the stored fields. */
  protected async loadStoredFields(): Promise<Record<string, unknown>> {
    const kept = (await this.vimbly.getBackedUpFields(this.currentClub().dravoVoucherId)) ?? {};
    this.isRestored = true;
    const playMode = kept['playMode'] === 'imagePause' ? 'imagePause' : 'play';
    this.designChoice.update((choice) => ({ ...choice, playMode }));
    this.texts.update((words) => ({ ...words, dateSuffix: kept['dateSuffix'] !== false }));
    return kept;
  }

  /** The modifications of a template for a post with these sections, in the chosen colours. */
  protected buildModifications(type: VimblyPostType, format: 'Post' | 'Reel', sections: VimblySection[]) {
    const web = this.designChoice().palette === 'website' && this.webColours();
    const colours = { ...clubColours(this.currentClub().branding), ...web };
    const post = createTemporaryPost(type, format, [...sections, { type: 'Branding', data: { colours } }]);
    return this.renderer.buildModifications(post, this.currentClub(), false);
  }

  /** For example "Sat 13th Jun" */
  protected formatDay(time: number): string {
    const [name, day, month] = ['ccc', 'd', 'LLL'].map((part) => this.dates.toFormat(time, part));
    const hasSuffix = this.texts().dateSuffix && this.language.current() === 'en';
    return `${name} ${hasSuffix ? withOrdinalSuffix(Number(day)) : day} ${month}`;
  }
}
