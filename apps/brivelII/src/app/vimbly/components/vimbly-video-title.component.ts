/*
 * Edits the title of a video and, where the post has them, its intro switch, description and
 * website. The data decides which inputs exist: a field that is undefined is hidden, while an
 * empty string still shows its input. Text inputs go through `changeField`, which saves the value
 * and then calls `showInPreview`. The intro switch calls `update` directly, and turning it off
 * disables the title input.
 */
import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { VimblyVideoTitleData } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblySectionScreen } from '../data/sections';
import { SectionFrameComponent } from './section-frame.component';

/** The section of the builder for a video's title. */
@Component({
  selector: 'app-vimbly-video-title',
  imports: [ionic, SectionFrameComponent, TranslatePipe],
  template: `
    <app-section-frame [screen]="this" [heading]="section().heading || 'title'">
      <ion-list>
        @if (data().showIntro !== undefined) {
          <ion-item>
            <ion-toggle
              [checked]="!!data().showIntro"
              (ionChange)="update({ showIntro: $event.detail.checked })"
            >
              {{ 'Vimbly.builder.components.layout.intro' | translate }}
            </ion-toggle>
          </ion-item>
        }
        <ion-item>
          <ion-input
            labelPlacement="stacked"
            [label]="'Vimbly.builder.components.layout.title' | translate"
            [value]="data().title"
            [disabled]="data().showIntro === false"
            (ionInput)="changeField('title', $event.detail.value)"
            (keydown.enter)="$any($event.target).blur()"
          />
        </ion-item>
        @if (data().about !== undefined) {
          <ion-item>
            <ion-textarea
              labelPlacement="stacked"
              [autoGrow]="true"
              [label]="'Vimbly.builder.components.layout.aboutTheDrill' | translate"
              [value]="data().about"
              (ionInput)="changeField('about', $event.detail.value)"
            />
          </ion-item>
        }
        @if (data().website !== undefined) {
          <ion-item>
            <ion-input
              type="url"
              labelPlacement="stacked"
              [label]="'Vimbly.builder.components.layout.website' | translate"
              [value]="data().website"
              (ionInput)="changeField('website', $event.detail.value)"
              (keydown.enter)="$any($event.target).blur()"
            />
          </ion-item>
        }
      </ion-list>
    </app-section-frame>
  `,
  styleUrl: './sections.css',
})
export class VimblyVideoTitleComponent extends VimblySectionScreen<'VideoTitle'> {
  /**
   * Saves one text field under its own name, leaving the others out of the update.
   */
  protected changeField(field: keyof VimblyVideoTitleData, value: string | number | null | undefined): void {
    // An input event that leaves the value as it was causes neither an update nor a call for the
    // preview.
    if (this.data()[field] === value) return;
    // A cleared input may report null or undefined. Storing an empty string keeps `about` and
    // `website` defined, as the template would otherwise remove the input while the user is typing
    // in it.
    this.update({ [field]: value ?? '' });
    this.showInPreview('title');
  }
}
