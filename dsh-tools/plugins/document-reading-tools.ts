// Lets the model read documents to summarise them or answer questions about them.
import { createReadingPlugin } from '../readingTool.ts';

export default createReadingPlugin({
  name: 'document_reading',
  route: 'document.reading',
  description: '读取本地文档的文字，用于概括、解读和回答文档中的问题。拿到内容后由你完成分析。',
});
