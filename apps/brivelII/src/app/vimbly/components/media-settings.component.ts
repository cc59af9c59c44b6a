/*
 * Draws one nudge slider for each requested row and reports each change as a small patch. The
 * component keeps no copy of the settings: values come in through `settings`, changes go out
 * through `changed`, and the sliders show a new value once the parent passes it back in. Two
 * lookup tables give each row its label and its range.
 */
import { booleanAttribute, Component, input, output } from '@angular/core';
import type { VimblyMediaSettings } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { NudgeComponent } from './nudge.component';

/**
 * These names serve as keys of the settings as well as of `names` and `ranges`, so they must match
 * the fields of `VimblyMediaSettings`.
 */
type Row = 'mediaScale' | 'positionX' | 'positionY' | 'brightness' | 'videoStart' | 'duration' | 'volume';

/** Sliders for the position of a picture or video in its frame, and for how a video plays. */
@Component({
  selector: 'app-media-settings',
  imports: [NudgeComponent, TranslatePipe],
  template: `
    @for (row of rows(); track row) {
      <app-nudge
        [label]="'Vimbly.builder.components.media.' + names[row] | translate"
        [value]="settings()[row] ?? 0"
        [min]="row === 'duration' ? durationMin() : ranges[row].min"
        [max]="row === 'duration' ? durationMax() : ranges[row].max"
        [buttonMax]="row === 'volume' ? 10 : undefined"
        [stepSize]="ranges[row].by"
        [unit]="ranges[row].unit"
        [explained]="row === 'duration' && explained()"
        (explain)="explain.emit($event)"
        (changed)="changeSetting(row, $event)"
      />
    }
  `,
  styleUrl: './media-settings.component.css',
})
export class MediaSettingsComponent {
  /**
   * A setting that is missing is shown as 0.
   */
  readonly settings = input.required<Partial<VimblyMediaSettings>>();
  readonly rows = input.required<Row[]>();
  /**
   * The template takes the limits of the duration row from these two inputs and not from `ranges`,
   * so that a parent can set its own.
   */
  readonly durationMin = input(2);
  readonly durationMax = input(10);

  /** Shows a button that explains the duration. */
  readonly explained = input(false, { transform: booleanAttribute });

  readonly changed = output<Partial<VimblyMediaSettings>>();
  readonly explain = output<Event>();

  /**
   * Emits only the changed field, for example `{ volume: 40 }`. The parent has to merge it into
   * its settings, or the others would be lost.
   */
  protected changeSetting(row: Row, value: number): void {
    this.changed.emit({ [row]: value });
  }

  /**
   * The last part of the translation key. Only `mediaScale` differs from its row name.
   */
  protected readonly names: Record<Row, string> = {
    mediaScale: 'scale',
    positionX: 'positionX',
    positionY: 'positionY',
    brightness: 'brightness',
    videoStart: 'videoStart',
    duration: 'duration',
    volume: 'volume',
  };
  /**
   * The slider for the volume reaches 100, but its plus button stops at 10. Steps of 0.2 can give
   * 0.6000000000000001, which the nudge rounds to 0.6 before it emits.
   */
  protected readonly ranges: Record<Row, { min: number; max: number; by: number; unit: string }> = {
    mediaScale: { min: 0, max: 200, by: 1, unit: '%' },
    positionX: { min: -20, max: 120, by: 1, unit: '%' },
    positionY: { min: -20, max: 120, by: 1, unit: '%' },
    brightness: { min: -50, max: 50, by: 1, unit: '' },
    videoStart: { min: 0, max: 20, by: 0.2, unit: 's' },
    duration: { min: 2, max: 10, by: 1, unit: 's' },
    volume: { min: 0, max: 100, by: 1, unit: '%' },
  };
}
