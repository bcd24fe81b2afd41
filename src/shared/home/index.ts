export * from './activityFeed.ts';
export * from './days.ts';
export * from './dayTimeline.ts';
export * from './digestSentences.ts';
export * from './formats.ts';
export * from './insightsFigures.ts';
export * from './weekChart.ts';
