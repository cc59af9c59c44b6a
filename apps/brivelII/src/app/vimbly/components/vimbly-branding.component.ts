/*
 * Lets the user pick a theme, four colours and a background for a post. The colours come from the
 * section data or, as long as none are stored there, from the club's branding; the computed
 * signals build on that one source. Changes to colours store the full set of four through
 * update(), while a theme changes the template ids of the post itself. Scanning a shirt translates
 * the four colours into the fields of the club's branding and back.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { PlatformService } from '@app/platform/data/platform.service';
import { ColorPickerComponent } from '@app/shared/components/color-picker.component';
import { ColourScanService } from '@app/shared/data/colour-scan.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { toHexColour } from '@common/colours';
import { templateId, usesSetting } from '@common/posts/templates';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { themes } from '../data/first-templates';
import { templateIdOf } from '../data/rendering.service';
import { VimblySectionScreen } from '../data/sections';
import { clubColours } from '../data/vimbly-builder.service';
import { VimblyPlayerVisService } from '../data/vimbly-player-vis.service';
import { SectionFrameComponent } from './section-frame.component';
import { StillPosterComponent } from './still-poster.component';

/**
 * The keys of the stored colours and of the result of clubColours(), so one name can address
 * either of them.
 */
type Colour = 'primary' | 'primaryContrast' | 'secondary' | 'secondaryContrast';

/** Common colours of sports kits. */
const swatches = [
  '#ffffff',
  '#c9ced1',
  '#0d100e',
  '#c8102e',
  '#7b1e3e',
  '#f26a21',
  '#ffc94d',
  '#f7e463',
  '#14503f',
  '#2e9e4f',
  '#0a6b70',
  '#8fcbec',
  '#1f6fd0',
  '#1d2a5b',
  '#5b2d8a',
  '#e88fb6',
];

/** The section of the builder for a post's two colours and the colours of the text on them. */
@Component({
  selector: 'app-vimbly-branding',
  imports: [
    ionic,
    ColorPickerComponent,
    FormsModule,
    SectionFrameComponent,
    StillPosterComponent,
    TranslatePipe,
  ],
  templateUrl: './vimbly-branding.component.html',
  styleUrls: ['./sections.css', './vimbly-branding.component.css'],
})
export class VimblyBrandingComponent extends VimblySectionScreen<'Branding'> {
  private readonly colourScanService = inject(ColourScanService);
  private readonly previewVisibility = inject(VimblyPlayerVisService);

  /**
   * Angular templates can reach members of the class but not constants or imports of the module,
   * so the swatches and toHexColour are exposed as fields.
   */
  protected readonly swatches = swatches;
  protected readonly hex = toHexColour;
  /** The colour that the swatches change. */
  protected readonly selectedColour = signal<Colour>('primary');
  /**
   * A post without its own colours follows the club's branding. Once a colour has been changed,
   * the post has its own set and later changes to the branding no longer reach it.
   */
  protected readonly colours = computed(
    () => this.data().colours ?? clubColours(this.currentClub().branding),
  );
  /**
   * Joins each colour with the one for the text on it.
   */
  protected readonly pairs: { name: string; colours: [Colour, Colour] }[] = [
    { name: 'first', colours: ['primary', 'primaryContrast'] },
    { name: 'second', colours: ['secondary', 'secondaryContrast'] },
  ];
  /** True if the post's colours differ from the club's. */
  protected readonly needReset = computed(() => {
    // Both sides go through toHexColour, so a mere difference in notation doesn't count. One
    // differing colour out of the four is enough. A post without stored colours gives false,
    // because both sides then come from clubColours().
    const postColours = this.colours();
    const coloursOfClub = clubColours(this.currentClub().branding);
    const names = Object.keys(coloursOfClub) as Colour[];
    return names.some((name) => toHexColour(postColours[name]) !== toHexColour(coloursOfClub[name]));
  });
  protected readonly hasStripes = computed(() => usesSetting(templateIdOf(this.post()), 'Stripes.visible'));
  /** Only the phone app can scan the colours of a shirt with the camera. */
  protected readonly canScan = inject(PlatformService).isNative;
  /**
   * The last two entries follow the post's colours. chooseBGColor() stores the label and not the
   * colour, so a post with the background 'primary' keeps that setting when its primary colour
   * changes.
   */
  protected readonly backgrounds = computed(() => [
    { label: 'white', colour: '#ffffff' },
    { label: 'black', colour: '#0d100e' },
    { label: 'primary', colour: this.colours().primary },
    { label: 'secondary', colour: this.colours().secondary },
  ]);

  /** The post in each available theme. */
  protected readonly designs = computed(() => {
    // Each design is a copy of the post with other template ids, so the themes can be shown with
    // the post's real content without changing it.
    const post = this.post();
    const templatesOfThemes = themes.map((theme) => ({
      postTemplateId: templateId(post.type, 'Post', theme),
      reelTemplateId: templateId(post.type, 'Reel', theme),
    }));
    // A theme without a template for this type of post in the 'Post' format is left out. A missing
    // 'Reel' template doesn't exclude it.
    const availableTemplates = templatesOfThemes.filter(({ postTemplateId }) => postTemplateId);
    return availableTemplates.map((templateIds) => ({ ...templateIds, post: { ...post, ...templateIds } }));
  });

  /**
   * The section data gets no changes, hence the empty object. The template ids belong to the post
   * and go into the second argument, with the request to update the thumbnail.
   */
  protected applyDesign(design: Pick<VimblyPost, 'postTemplateId' | 'reelTemplateId'>): void {
    const { postTemplateId, reelTemplateId } = design;
    this.update({}, { postTemplateId, reelTemplateId, updateThumb: true });
  }

  /**
   * Choosing the colour that is already set does nothing. Otherwise the other three are stored
   * along with the new one, even if they came from the club until now.
   */
  protected setColour(newColour: string): void {
    const colourName = this.selectedColour();
    const currentColour = this.colours()[colourName];
    if (toHexColour(newColour) !== toHexColour(currentColour)) {
      this.update({ colours: { ...this.colours(), [colourName]: newColour } });
    }
  }

  /**
   * Each text colour moves together with its background, so the pairs stay intact. Swapping twice
   * restores the first state.
   */
  protected swapColours(): void {
    const { primary, primaryContrast, secondary, secondaryContrast } = this.colours();
    this.update({
      colours: {
        primary: secondary,
        primaryContrast: secondaryContrast,
        secondary: primary,
        secondaryContrast: primaryContrast,
      },
    });
  }

  /**
   * Stores the club's current colours in the post instead of removing the post's own, after which
   * needReset becomes false.
   */
  protected resetColours(): void {
    this.update({ colours: clubColours(this.currentClub().branding) });
  }

  protected chooseBGColor({ label }: { label: string }): void {
    this.update({ background: label });
  }

  /** Films a shirt with the camera, and uses its colours for the post. */
  protected async scanColours(): Promise<void> {
    // Taken before the scan, both as its starting point and as the fallback for colours that it
    // doesn't return.
    const currentColours = this.colours();
    const branding = {
      ...this.currentClub().branding,
      bgColor: currentColours.primary,
      textColor: currentColours.primaryContrast,
      highlight: currentColours.secondary,
      highlightContrast: currentColours.secondaryContrast,
    };
    const scannedColours = await this.previewVisibility.whileHidden(() =>
      this.colourScanService.go(branding, 'bgColor', { allowHighlightContrast: true }),
    );
    // Without a result, the post keeps its colours and nothing is stored.
    if (!scannedColours) return;

    // Translates the branding fields back. If the scan returns just bgColor and textColor, the
    // first pair changes and the second keeps its colours from before the scan.
    this.update({
      colours: {
        primary: scannedColours.bgColor ?? currentColours.primary,
        primaryContrast: scannedColours.textColor ?? currentColours.primaryContrast,
        secondary: scannedColours.highlight ?? currentColours.secondary,
        secondaryContrast: scannedColours.highlightContrast ?? currentColours.secondaryContrast,
      },
    });
  }
}
