import { Component, computed, signal } from '@angular/core';
import type { VimblyLayoutData } from '@common/wire/vimbly';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonInput } from '@ionic/angular/ion-input';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSegment } from '@ionic/angular/ion-segment';
import { IonSegmentButton } from '@ionic/angular/ion-segment-button';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronDown, chevronUp } from 'ionicons/icons';
import { VimblySectionScreen } from '../data/sections';
import { NudgeComponent } from './nudge.component';
import { SectionFrameComponent } from './section-frame.component';

/** The texts of a post, and where its headline stands. */
@Component({
  selector: 'app-vimbly-layout',
  imports: [
    IonIcon,
    IonInput,
    IonItem,
    IonLabel,
    IonList,
    IonSegment,
    IonSegmentButton,
    IonToggle,
    NudgeComponent,
    SectionFrameComponent,
    TranslatePipe,
  ],
  templateUrl: './vimbly-layout.component.html',
  styleUrl: './sections.css',
})
export class VimblyLayoutComponent extends VimblySectionScreen<'Layout'> {
  protected readonly introFields = ['introHeadline', 'introSubHeading'] as const;
  protected readonly placing = signal(false);
  protected readonly hasAlignment = computed(
    () => !['profile', 'fixtures', 'results'].includes(this.post().type),
  );
  protected readonly hasTitle = computed(() => !!this.data().hasTitle && this.post().type !== 'squad');
  protected readonly placeholder = computed(
    () => `Vimbly.builder.components.layout.headlinePlaceholder.${this.post().type}`,
  );

  constructor() {
    super();
    addIcons({ chevronDown, chevronUp });
  }

  protected write(field: keyof VimblyLayoutData, value: string | number | null | undefined): void {
    if ((this.data()[field] ?? '') !== (value ?? '')) this.update({ [field]: value ?? '' });
  }
}
