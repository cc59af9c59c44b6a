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
 * The base class for the pages that belong to the first version of Vimbly. It stores the user's texts and choices on
 * the device for each club.
 */
@Directive()
export abstract class FirstTemplateScreen<Texts extends { dateSuffix: boolean }> extends ModalScreen<void> {
  protected readonly dates = inject(DateTimeService);
  protected readonly language = inject(LanguageService);
  private readonly renderer = inject(RenderModificationsService);
  private readonly vimbly = inject(VimblyService);

  readonly currentClub = input.required<ClubRecord>();
  readonly webColours = input<DesignColours>();

  private isRestored = false;
  protected abstract readonly texts: WritableSignal<Texts>;
  protected readonly designChoice = signal(defaultDesignChoice);
  protected readonly sportName = computed(() =>
    this.language.text(sportNameKey(this.currentClub().sportCodeId)).toUpperCase(),
  );

  /** Returns what this page stores on the device, so that it can be restored next time. */
  protected abstract getFieldsToStore(): Record<string, unknown>;

  protected changeTexts(changedTexts: Record<string, string | boolean>): void {
    this.texts.update((texts) => ({ ...texts, ...changedTexts }));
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

  /**
   * Loads the stored fields, and applies the play mode and the format of the date. Each page applies its other fields
   * itself.
   */
  protected async loadStoredFields(): Promise<Record<string, unknown>> {
    const { dravoVoucherId } = this.currentClub();
    const storedFields = (await this.vimbly.getBackedUpFields(dravoVoucherId)) ?? {};
    this.isRestored = true;
    const playMode = storedFields['playMode'] === 'imagePause' ? 'imagePause' : 'play';
    const dateSuffix = storedFields['dateSuffix'] !== false;
    this.designChoice.update((choice) => ({ ...choice, playMode }));
    this.texts.update((texts) => ({ ...texts, dateSuffix }));
    return storedFields;
  }

  /** The modifications of a template for a post with these sections, in the chosen colours. */
  protected buildModifications(type: VimblyPostType, format: 'Post' | 'Reel', sections: VimblySection[]) {
    const usesWebsiteColours = this.designChoice().palette === 'website';
    const websiteColours = usesWebsiteColours ? this.webColours() : undefined;
    const colours = { ...clubColours(this.currentClub().branding), ...websiteColours };
    const branding: VimblySection = { type: 'Branding', data: { colours } };
    const post = createTemporaryPost(type, format, [...sections, branding]);
    return this.renderer.buildModifications(post, this.currentClub());
  }

  /** For example "Sat 13th Jun" */
  protected formatDay(time: number): string {
    const weekday = this.dates.toFormat(time, 'ccc');
    const day = this.dates.toFormat(time, 'd');
    const month = this.dates.toFormat(time, 'LLL');
    const hasSuffix = this.texts().dateSuffix && this.language.current() === 'en';
    return `${weekday} ${hasSuffix ? withOrdinalSuffix(Number(day)) : day} ${month}`;
  }
}
