// Lets the model read the files of a pending case to predict its outcome.
import { createReadingPlugin, PARTY_ROLE_SCHEMA } from '../readingTool.ts';

export default createReadingPlugin({
  name: 'case_prediction',
  route: 'case.prediction',
  description: '读取案件的本地材料，用于评估争议焦点、胜诉可能和裁判走向。拿到内容后由你完成预测。',
  properties: {
    identity: PARTY_ROLE_SCHEMA,
    predictionType: { type: 'string', description: '预测的内容，如胜诉可能、判决金额；不超过 50 字' },
    predictor: { type: 'string', description: '以谁的视角预测，如法官、对方律师；不超过 50 字' },
  },
});
