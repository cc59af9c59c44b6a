/*
 * Derives what the section's template needs to know about the headline and title from the post and
 * this section's data, and writes edits back. `post`, `data` and `update` come from
 * VimblySectionScreen. The flags are computed signals, so they follow when the post or its design
 * changes, and `changeField` is the one place here that stores a change.
 */
import { Component, computed, signal } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isHeadlineLeftByDefault, usesSetting } from '@common/posts/templates';
import type { VimblyLayoutData } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { templateIdOf } from '../data/rendering.service';
import { VimblySectionScreen } from '../data/sections';
import { NudgeComponent } from './nudge.component';
import { SectionFrameComponent } from './section-frame.component';

/** The section of the builder for a post's texts and the position of its headline. */
@Component({
  selector: 'app-vimbly-layout',
  imports: [ionic, NudgeComponent, SectionFrameComponent, TranslatePipe],
  templateUrl: './vimbly-layout.component.html',
  styleUrl: './sections.css',
})
export class VimblyLayoutComponent extends VimblySectionScreen<'Layout'> {
  /**
   * `as const` keeps the two names as literal types. As plain strings they wouldn't be accepted as
   * the `field` of `changeField`.
   */
  protected readonly introFields = ['introHeadline', 'introSubHeading'] as const;
  protected readonly placing = signal(false);
  /**
   * Both conditions must hold. A post of type 'results' gets no choice of alignment, even if its
   * design uses the setting.
   */
  protected readonly hasAlignment = computed(
    () =>
      !['profile', 'fixtures', 'results'].includes(this.post().type) &&
      usesSetting(templateIdOf(this.post()), 'headline.x_alignment'),
  );
  /** The alignment of the headline. Until the user chooses one, it depends on the design. */
  protected readonly alignment = computed(() => {
    // A missing position or scale counts as unmoved, with 0 and 100 as the neutral values. For
    // example, a scale of 120 makes `isMoved` true, which can change the default of the design. A
    // stored alignment wins over both. Undefined means that nothing was chosen and the headline
    // isn't left by default.
    const { alignment, headlinePosition = 0, headlineScale = 100 } = this.data();
    const isMoved = headlinePosition !== 0 || headlineScale !== 100;
    return alignment ?? (isHeadlineLeftByDefault(templateIdOf(this.post()), isMoved) ? 'Left' : undefined);
  });
  /**
   * A squad post counts as having no title here, even if its data says otherwise.
   */
  protected readonly hasTitle = computed(() => !!this.data().hasTitle && this.post().type !== 'squad');
  protected readonly placeholder = computed(
    () => `Vimbly.builder.components.layout.headlinePlaceholder.${this.post().type}`,
  );

  /**
   * Stores a field only if its value differs, so that an event without a real change causes no
   * update. Null, undefined and '' count as the same: clearing a field that was never set does
   * nothing, and clearing 'Derby' stores ''. The number 0 is kept as a value. The comparison is
   * strict, so '5' replaces 5.
   */
  protected changeField(field: keyof VimblyLayoutData, value: string | number | null | undefined): void {
    const previousValue = this.data()[field] ?? '';
    const newValue = value ?? '';
    if (newValue !== previousValue) {
      this.update({ [field]: newValue });
    }
  }
}
