/*
 * Checks, as a signed-in member of a club, that changing a page's address changes only the
 * featured item that leads to it.
 */
import { TestBed } from '@angular/core/testing';
import { expect, it } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { PromoteService } from './promote.service';

it('keeps featuring a page after its address has changed', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const promotes = TestBed.inject(PromoteService);
  const [featured, ...others] = await promotes.loadAllFeatures();
  if (!featured || !others.length) throw new Error('Nothing is featured');
  // The slash in front of the stored address means that updatedLink has to match both spellings.
  await promotes.updatePageLinks(`/${featured.pageUrl}`, 'moved');
  const pages = (await promotes.loadAllFeatures()).map(({ pageUrl }) => pageUrl);
  expect(pages).toEqual(['moved', ...others.map(({ pageUrl }) => pageUrl)]);
});
