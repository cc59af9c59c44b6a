/*
 * Previews a design in one of three themes and has it rendered as an image or a video. The
 * templates, modifications and format come in as inputs, while the user's selections live in the
 * two-way model choice, which the parent shares. The segments and theme buttons change that model
 * through changeDesign(), and the player and posters follow it. Generating first checks that the
 * members may be published, then asks for the kind of file, and then sends a RenderRequest built
 * from the current inputs.
 */
import { Component, computed, inject, input, model } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { Modifications } from '@common/posts/templates';
import type { RenderFields } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import type { DesignChoice } from '../data/first-templates';
import { PublishedPeopleService } from '../data/published-people.service';
import { RenderRequest } from '../data/render-request';
import { type SharingInfo, VimblyService } from '../data/vimbly.service';
import { CreatoPlayerComponent } from './creato-player.component';
import { StillPosterComponent } from './still-poster.component';

/** The second of the video at which a still image is taken. */
const IMAGE_TIME = 7.5;

/** The last step in the first version of Vimbly: the user chooses a theme and creates an image or a video. */
@Component({
  selector: 'app-template-design',
  imports: [ionic, CreatoPlayerComponent, StillPosterComponent, TranslatePipe],
  template: `
    <div class="play" [class.reel]="format() === 'Reel'">
      <app-creato-player
        [template]="templates()[choice().currentTemplateIndex] ?? ''"
        [modifications]="modifications()"
        [format]="format()"
        [playMode]="choice().playMode"
        [imageTimeoffset]="imageTime"
        [label]="sharingInfo()?.title ?? ''"
      />
    </div>
    <ion-segment
      [value]="choice().playMode"
      (ionChange)="changeDesign({ playMode: $any($event.detail.value) })"
    >
      <ion-segment-button value="play" layout="icon-start">
        <ion-icon name="play" /><ion-label>{{ 'Vimbly.builder.video' | translate }}</ion-label>
      </ion-segment-button>
      <ion-segment-button value="imagePause" layout="icon-start">
        <ion-icon name="image-outline" /><ion-label>{{ 'Vimbly.builder.picture' | translate }}</ion-label>
      </ion-segment-button>
    </ion-segment>

    <h2 class="head">{{ 'Vimbly.first.theme' | translate }}</h2>
    <div class="themes">
      @for (index of [0, 1, 2]; track index) {
        <button
          type="button"
          [disabled]="!templates()[index]"
          [attr.aria-pressed]="index === choice().currentTemplateIndex"
          [attr.aria-label]="'Vimbly.first.themeNumber' | translate: { number: index + 1 }"
          (click)="changeDesign({ currentTemplateIndex: index })"
        >
          <app-still-poster [template]="templates()[index]" [modifications]="modifications()" />
        </button>
      }
    </div>

    <ng-content />

    @if (hasWebColours()) {
      <ion-segment
        [value]="choice().palette"
        (ionChange)="changeDesign({ palette: $any($event.detail.value) })"
      >
        <ion-segment-button value="app"><ion-label>App</ion-label></ion-segment-button>
        <ion-segment-button value="website"
          ><ion-label>{{ 'Vimbly.first.website' | translate }}</ion-label></ion-segment-button
        >
      </ion-segment>
    }
    <p class="soft">
      <b>{{ 'Vimbly.first.quality' | translate }}</b> {{ 'Vimbly.first.qualityExplained' | translate }}
    </p>
    <ion-segment
      [value]="choice().quality"
      (ionChange)="changeDesign({ quality: $any(+$event.detail.value!) })"
    >
      <ion-segment-button [value]="480"
        ><ion-label>{{ 'Vimbly.first.low' | translate }}</ion-label></ion-segment-button
      >
      <ion-segment-button [value]="1080"
        ><ion-label>{{ 'Vimbly.first.high' | translate }}</ion-label></ion-segment-button
      >
    </ion-segment>
    <ion-button expand="block" [disabled]="generate.running()" (click)="generate.run()">
      {{ 'Vimbly.builder.components.generateGraphic' | translate }}
    </ion-button>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
    }
    .play {
      display: flex;
      block-size: min(92vw, 420px);
    }
    .themes {
      display: grid;
      grid-template-columns: repeat(3, minmax(0, 1fr));
      gap: var(--space-2);
      max-inline-size: 480px;
    }
    .themes button {
      padding: 3px;
      border-radius: 15px;
    }
    .themes [aria-pressed='true'] {
      box-shadow: 0 0 0 2.5px var(--first-text);
    }
  `,
})
export class TemplateDesignComponent {
  private readonly alerts = inject(AlertsService);
  /**
   * Gets the ids from memberIds, and can stop the generation before a request is built.
   */
  private readonly publicationCheck = inject(PublishedPeopleService);
  private readonly vimbly = inject(VimblyService);

  /**
   * The position in this array is the number of the theme, and currentTemplateIndex refers to it.
   * The page has buttons for positions 0 to 2; a button is disabled if its position has no
   * template.
   */
  readonly templates = input.required<string[]>();
  /**
   * The same modifications go to the large preview, the three small posters and the request, so
   * switching the theme keeps the content.
   */
  readonly modifications = input.required<Modifications>();
  /**
   * Sets the shape of the preview and is passed on with the render. It doesn't pick other
   * templates: the parent has to supply those that suit the format.
   */
  readonly format = input<'Post' | 'Reel'>('Post');
  /**
   * Holds the theme, play mode, palette and quality. As a model, it reports changes to the parent,
   * which can then supply other modifications, for instance after a change of palette.
   */
  readonly choice = model.required<DesignChoice>();
  /**
   * Controls whether the user can switch between the colours of the app and of the website.
   */
  readonly hasWebColours = input(false);
  readonly sharingInfo = input<SharingInfo>();
  /** The beginning of the title when the design is shared, such as "Result". */
  readonly graphicType = input('');

  /**
   * Makes the constant available to the template. The preview and the PNG use the same second, so
   * the still picture shows the moment that will be rendered.
   */
  protected readonly imageTime = IMAGE_TIME;
  /**
   * Mirrors the expression that the template passes to the player, so what is rendered is the
   * theme on display.
   */
  private readonly selectedTemplate = computed(
    () => this.templates()[this.choice().currentTemplateIndex] ?? '',
  );

  /** The ids of the members on the design. */
  readonly memberIds = input<readonly number[]>([]);

  /** Asks whether to create an image or a video, and has the server generate it. */
  protected readonly generate = new Task(async () => {
    // Comes first, so that someone who decides against publishing isn't asked for a file type as
    // well.
    const mayPublish = await this.publicationCheck.confirmPublication(this.memberIds());
    if (!mayPublish) return;
    // The answer is used as output_format without conversion, and also decides below between
    // generateImage() and generateVideo().
    const outputFormat = await this.alerts.ask('Vimbly.first.videoOrImage', 'Vimbly.first.videoOrImageText', {
      cancel: '',
      png: 'Vimbly.first.image',
      mp4: 'Vimbly.first.video',
    });
    // No answer means that the user cancelled, so nothing is sent.
    if (!outputFormat) return;

    // Built after both questions, from the values at that moment. The quality becomes the maximum
    // width, 480 or 1080. Setting output_format to undefined inside the modifications overrides a
    // value they may contain, so the user's answer at the top level is the one that counts.
    const fields: RenderFields = {
      template_id: this.selectedTemplate(),
      output_format: outputFormat,
      max_width: this.choice().quality,
      modifications: { ...this.modifications(), output_format: undefined },
    };
    const info = this.sharingInfo();
    const type = this.graphicType();
    // An image needs a moment of the video to be taken from, here snapshot_time '7.5s'. A video is
    // rendered without that field.
    if (outputFormat === 'png') {
      const request = new RenderRequest({ ...fields, snapshot_time: `${IMAGE_TIME}s` });
      await this.vimbly.generateImage(request, info, type, this.format(), false, 'image/png');
    } else {
      const request = new RenderRequest(fields);
      await this.vimbly.generateVideo(request, info, type, this.format(), false, 'video/mp4');
    }
  });

  /**
   * Replaces the choice with a merged copy, because a signal doesn't notify its readers when its
   * object is changed in place. With { playMode: 'imagePause' }, the theme, palette and quality
   * stay the same. The quality must arrive as a number, which is why the template converts the
   * segment's value with a plus sign.
   */
  protected changeDesign(change: Partial<DesignChoice>): void {
    this.choice.update((choice) => ({ ...choice, ...change }));
  }
}
