// Lets the model read the material for a legal document that it will draft.
import { createReadingPlugin } from '../readingTool.ts';

export default createReadingPlugin({
  name: 'document_writing',
  route: 'document.writing',
  description:
    '读取起草法律文书所需的本地材料（律师函、答辩状、代理词等）。拿到内容后由你撰写文书；需要交付文件时再用 document_capability 生成。',
  outputStyles: ['standard', 'formal', 'concise'],
});
