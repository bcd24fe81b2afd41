import './modelPicker.css';

/** The settings use `purple`, every other place `blue`. */
export type ColorScheme = 'purple' | 'blue';

/** The style classes of a model picker's parts. */
export const getModelPickerStyles = (scheme: ColorScheme) => ({
  container: 'model-picker',
  header: `model-picker-header ${scheme}`,
  modelCard: { selected: 'model-picker-card selected', default: 'model-picker-card' },
  badges: {
    selected: 'model-picker-badge',
    downloaded: `model-picker-badge downloaded ${scheme}`,
    recommended: `model-picker-badge recommended ${scheme}`,
  },
  buttons: {
    download: '',
    select: `model-picker-button ${scheme}`,
    delete: 'model-picker-button delete',
    refresh: `model-picker-button ${scheme}`,
  },
});

export type ModelPickerStyles = ReturnType<typeof getModelPickerStyles>;
