import { Component, input } from '@angular/core';
import { checkmark, checkmarkDone, close, help } from '@app/platform/data/first-icons';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';

export type PostKind = 'results' | 'lineUps' | 'films';

/** A slide that presents one feature of the app with sample contents. */
@Component({
  selector: 'app-intro-slide',
  imports: [ionic, ShirtComponent, TranslatePipe],
  templateUrl: './intro-slide.component.html',
  styleUrl: './intro-slide.component.css',
})
export class IntroSlideComponent {
  readonly topic = input.required<'availability' | 'chat' | 'fees' | PostKind>();
  /** The index of the picture that is shown for each kind of post. */
  protected readonly sampleImageIndexes: Partial<Record<string, number>> = {
    results: 1,
    lineUps: 0,
    films: 2,
  };

  constructor() {
    addIcons({ checkmark, checkmarkDone, close, help });
  }
}
