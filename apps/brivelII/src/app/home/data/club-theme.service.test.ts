/*
 * The status bar plugin is replaced by a fake that records each style, and the test compares the
 * whole sequence at the end. It enters clubs with light and dark colours, then lets a page set its
 * own style between two visits to the same club.
 */
import { TestBed } from '@angular/core/testing';
import { PlatformService } from '@app/platform/data/platform.service';
import { StatusBarService } from '@app/platform/data/status-bar.service';
import { enterClub } from '@app/session/testing';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it, vi } from 'vitest';
import { ClubThemeService } from './club-theme.service';

/** A test may run beside a build and browsers. */
const BUSY_MACHINE = { timeout: 20_000 };

/**
 * Vitest moves the mock above the imports, but the array is only touched when a style is set, and
 * by then it exists.
 */
const styles: string[] = [];
vi.mock('@capacitor/status-bar', () => ({
  StatusBar: { setStyle: async ({ style }: { style: string }) => void styles.push(style) },
  Style: { Light: 'LIGHT', Dark: 'DARK' },
}));

it('keeps the status bar readable in each club, also after a page with a light background', async () => {
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: PlatformService, useValue: { isNative: true } }],
  });
  // Creating the service is enough, because its constructor subscribes to the current club.
  TestBed.inject(ClubThemeService);
  const enter = (code: string, bgColor: string) =>
    enterClub(code, { branding: { logo: '', textColor: '', bgColor } });
  // Styles arrive asynchronously, so each one is awaited before the next club is entered. The
  // first belongs to the standard colours.
  await vi.waitUntil(() => styles.length === 1, BUSY_MACHINE);
  enter('cream', '#fff8dc');
  await vi.waitUntil(() => styles.length === 2, BUSY_MACHINE);
  enter('navy', '#0b234e');
  await vi.waitUntil(() => styles.length === 3, BUSY_MACHINE);

  const statusBar = TestBed.inject(StatusBarService);
  await statusBar.setLight();
  // The background colour is the same as before, so this must not add a style. Otherwise the list
  // would have more than five entries.
  enter('navy', '#0b234e');
  await statusBar.setBrandContrast();
  expect(styles).toEqual(['DARK', 'LIGHT', 'DARK', 'LIGHT', 'DARK']);
});
