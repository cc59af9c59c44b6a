/*
 * Edits the list of captions in the section data, with a text, a duration and a height for each.
 * When none are stored, one blank caption is displayed so that the user can type at once; it
 * reaches the data with the first change. Edits go through changeCaption(), which stores a new
 * array and then points the preview to the caption.
 */
import { Component, computed } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { VimblyCaption } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblySectionScreen } from '../data/sections';
import { NudgeComponent } from './nudge.component';
import { SectionFrameComponent } from './section-frame.component';

/**
 * One shared object serves as the blank caption and as the start of added ones. Edits must copy
 * it, as changeCaption() does, or later captions would start with the text of an earlier one.
 */
const newCaption: VimblyCaption = { caption: '', duration: 5.5, height: 2 };

/** The section of the builder for texts that appear one after another in a video. */
@Component({
  selector: 'app-vimbly-captions',
  imports: [ionic, NudgeComponent, SectionFrameComponent, TranslatePipe],
  template: `
    <app-section-frame [screen]="this" [heading]="section().heading || 'captions'">
      @for (caption of captions(); track $index; let index = $index) {
        <ion-list>
          <ion-item>
            <ion-textarea
              labelPlacement="stacked"
              [autoGrow]="true"
              [label]="'Vimbly.builder.components.layout.caption' | translate"
              [value]="caption.caption"
              (ionInput)="changeCaption(index, { caption: $event.detail.value ?? '' })"
              (keydown.enter)="$any($event.target).blur(); $event.preventDefault()"
            />
          </ion-item>
          <app-nudge
            unit="s"
            [label]="'Vimbly.builder.components.media.duration' | translate"
            [value]="caption.duration"
            [min]="2"
            [max]="10"
            [sliderStepSize]="0.25"
            (changed)="changeCaption(index, { duration: $event })"
          />
          <app-nudge
            [label]="'Vimbly.builder.components.layout.rows' | translate"
            [value]="caption.height"
            [min]="2"
            [max]="5"
            (changed)="changeCaption(index, { height: $event })"
          />
        </ion-list>
      }
      @if (captions().length < (data().capMax || 2)) {
        <ion-button fill="outline" expand="block" (click)="newCaption()">
          <ion-icon slot="start" name="add" />
          {{ 'Vimbly.builder.components.layout.addCaption' | translate }}
        </ion-button>
      }
    </app-section-frame>
  `,
  styleUrl: './sections.css',
})
export class VimblyCaptionsComponent extends VimblySectionScreen<'Captions'> {
  /**
   * The blank caption isn't stored by being displayed, so data().captions can be empty while this
   * has one entry.
   */
  protected readonly captions = computed(() =>
    this.data().captions.length ? this.data().captions : [newCaption],
  );

  /**
   * Builds on the displayed captions. With none stored, the result has two entries: the blank one
   * already on screen and the new one. The limit is checked in the template, where a missing or
   * zero capMax counts as 2.
   */
  protected newCaption(): void {
    this.update({ captions: [...this.captions(), newCaption] });
  }

  /** Changes a caption, and shows it in the preview. */
  protected changeCaption(index: number, changes: Partial<VimblyCaption>): void {
    // Copies the changed caption and reuses the others, so neither the stored objects nor the
    // shared blank caption are modified.
    const captions = this.captions().map((caption, captionIndex) =>
      captionIndex === index ? { ...caption, ...changes } : caption,
    );
    // Compares contents, because map() returns a new array even if nothing differs. Setting a
    // duration of 5.5 to 5.5 ends here, without an update or a jump in the preview.
    const isUnchanged = JSON.stringify(captions) === JSON.stringify(this.data().captions);
    if (isUnchanged) return;

    this.update({ captions });
    // Names count from zero, so editing the second caption shows Caption1.
    this.showInPreview(`Caption${index}`);
  }
}
