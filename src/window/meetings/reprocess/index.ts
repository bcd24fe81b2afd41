export * from './engineChoices.ts';
export * from './rememberedEngine.ts';
export * from './reprocessRequest.ts';
export * from './reprocessTexts.ts';
