export { Card, CardBlock } from './Card.tsx';
export { CardRow, type CardRowProps } from './CardRow.tsx';
export { IconTile, Tile } from './Tile.tsx';
