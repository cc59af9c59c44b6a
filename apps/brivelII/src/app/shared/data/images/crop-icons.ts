const icon = (path: string) =>
  `data:image/svg+xml;utf8,<svg xmlns='http://www.w3.org/2000/svg' class='ionicon' viewBox='0 0 512 512'><path d='${path}' class='ionicon-fill-none ionicon-stroke-width' stroke-linecap='round' stroke-linejoin='round'/></svg>`;

export const turnRight = icon('M128 432V232a88 88 0 0 1 88-88h184M328 64l80 80-80 80');
export const turnLeft = icon('M384 432V232a88 88 0 0 0-88-88H112M184 64l-80 80 80 80');
export const flipHorizontal = icon('M256 64v384M200 128L64 384h136zM312 128l136 256H312z');
export const flipVertical = icon('M64 256h384M128 200L384 64v136zM128 312l256 136V312z');
