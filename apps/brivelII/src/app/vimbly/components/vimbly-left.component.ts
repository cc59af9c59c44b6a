/*
 * Draws one button for each entry of VimblyTemplateTypes and marks the one that suits today. A tap
 * runs the `startGraphic` task, which notes the type and hands it to VimblyService. While the task
 * runs, every button is disabled and the tapped one shows a spinner. A video from the walk-on tool
 * takes another path: it goes to the choice of a template together with the media item.
 */
import { Component, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPostType } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { suggestTypeForDay, templateIcon, VimblyTemplateTypes } from '../data/template-types';
import { VimblyService } from '../data/vimbly.service';
import { WalkOnToolComponent } from './walk-on-tool.component';

/** A button for each type of post that people can create. */
@Component({
  selector: 'app-vimbly-left',
  imports: [ionic, TranslatePipe, WalkOnToolComponent],
  template: `
    <section>
      <h2 class="head">{{ 'Vimbly.home.newPost' | translate }}</h2>
      <div class="kinds start">
        @for (template of templates; track template.type) {
          <button
            type="button"
            [class.first]="template.type === suggestedType"
            [disabled]="!template.live || startGraphic.running()"
            (click)="startGraphic.run(template.type)"
          >
            @if (startGraphic.running() && template.type === startedType()) {
              <ion-spinner [attr.aria-label]="'Loading...' | translate" />
            } @else {
              <ion-icon [src]="icon(template, club().sportCodeId)" />
            }
            <span>{{ 'Vimbly.builder.title.' + template.type | translate }}</span>
            @if (!template.live) {
              <small>{{ 'Vimbly.home.soon' | translate }}</small>
            } @else if (template.new) {
              <small class="new" aria-hidden="true">{{ 'Vimbly.home.new' | translate }}</small>
            }
          </button>
        }
      </div>
    </section>
    <app-walk-on-tool (filmed)="createGraphicFrom($event)" />
  `,
  styleUrls: ['../posts-parts.css', './vimbly-left.component.css'],
})
export class VimblyLeftPanelComponent {
  private readonly vimbly = inject(VimblyService);

  /**
   * The template reads `club().sportCodeId` for the icons without a check, which works because
   * `requireSync` demands a club from the very start.
   */
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly templates = VimblyTemplateTypes;
  /**
   * A template can call only members of its component, so the imported function is made available
   * as a field.
   */
  protected readonly icon = templateIcon;
  /**
   * Worked out once when the panel is created. If the panel stays open past midnight, the mark
   * stays on the type of the day before.
   */
  protected readonly suggestedType = suggestTypeForDay(new Date());

  /**
   * Decides which button shows the spinner. It keeps its value after the task has ended, so the
   * template must also check `startGraphic.running()`.
   */
  protected readonly startedType = signal<VimblyPostType | undefined>(undefined);
  /**
   * The type is set before the service is called, so the spinner has its place from the beginning.
   * The service's result is returned to the Task, whose `running()` keeps the buttons disabled
   * against a second start.
   */
  protected readonly startGraphic = new Task((type: VimblyPostType) => {
    this.startedType.set(type);
    return this.vimbly.startGraphic(type);
  });

  /**
   * The walk-on tool delivers only a video, so the type of post is left undefined here.
   */
  protected createGraphicFrom(clubMedia: ClubMedia): void {
    void this.vimbly.doChooseTemplate(undefined, clubMedia);
  }
}
