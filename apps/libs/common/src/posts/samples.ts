/** Videos in the media storage that show what people can make. */
export const sampleVideos = [
  'vimbly/4e20/0/2724/originals/original.mp4',
  'vimbly/61a8/0/3135/originals/original.mp4',
  'vimbly/9c40/0/3368/originals/original.mp4',
] as const;
