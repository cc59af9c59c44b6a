import { Component, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { BehaviorSubject } from 'rxjs';
import type { PostUpdater } from '../data/sections';
import type { VimblyBuilderService } from '../data/vimbly-builder.service';
import { VimblyModNavComponent } from './vimbly-mod-nav.component';

/** The parts of `VimblySectionScreen` that the frame needs. */
interface Screen {
  sectionIndex: () => number;
  postUpdater: () => PostUpdater;
  desktopSection: () => BehaviorSubject<string>;
  vimblyBuilderService: () => VimblyBuilderService;
}

/** The header and footer of a section in the builder. The content between them scrolls. */
@Component({
  selector: 'app-section-frame',
  imports: [ionic, TranslatePipe, VimblyModNavComponent],
  template: `
    <header>
      <h2>{{ 'Vimbly.builder.components.headings.' + heading() | translate }}</h2>
      <ion-button fill="clear" (click)="screen().desktopSection().next('')">
        {{ 'Vimbly.builder.components.done' | translate }}
      </ion-button>
    </header>
    <div class="content"><ng-content /></div>
    <app-vimbly-mod-nav
      [sectionIndex]="screen().sectionIndex()"
      [postUpdater]="screen().postUpdater()"
      [desktopSection]="screen().desktopSection()"
      [vimblyBuilderService]="screen().vimblyBuilderService()"
      [disabled]="disabled()"
    />
  `,
  styleUrl: './section-frame.component.css',
})
export class SectionFrameComponent {
  /** The component of the section, which passes itself: `[screen]="this"` */
  readonly screen = input.required<Screen>();
  /** The last part of the heading's translation key. */
  readonly heading = input.required<string>();
  /** Disables the buttons to other sections, for example while the post has no match. */
  readonly disabled = input(false);
}
