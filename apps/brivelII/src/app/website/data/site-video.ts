/** A film on a page: its service and its id there, of a file name such as "vimeo_76979871 (1)". */
export function videoOf(fileName: string): { id: string; player: 'vimeo' | 'youtube' } {
  const at = fileName.indexOf('_');
  // The library counts a name that was taken, behind a blank or in brackets.
  const [id = ''] = fileName.slice(at + 1).split(/[ (]/);
  return { id, player: fileName.startsWith('youtube') ? 'youtube' : 'vimeo' };
}
